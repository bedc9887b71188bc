/*
 * Tests whether `vertical_text_direction` finds from a region's clumps which way its text runs:
 * up, down or stacked. The first test takes clump boxes straight from the drawn letters, so it
 * needs no tracing. The second draws short labels, traces the image and makes clumps from the
 * outlines, so it covers the path from pixels to direction.
 */
#include "Core/ocrclass/regions/turned_text.h"

#include <gtest/gtest.h>

#include <tuple>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "drawn/sample_pages.h"

namespace zenk {
namespace {

TEST(TurnedText, LettersTellWhichWayItRuns) {
  // One coarse, straight scan and one finer, skewed one, so the answer can't hang on a single
  // resolution or on exact columns.
  for (const drawn::Scan& scan : {drawn::Scan{.dpi = 150}, drawn::Scan{.dpi = 300, .skew = 2}}) {
    const drawn::Drawing drawing = drawn::draw(drawn::vertical_page(), scan);
    for (std::size_t i = 0; i < drawing.zones.size(); ++i) {
      if (drawing.zones[i].direction == drawn::Direction::across) continue;
      POLY_REGN region;
      region.box = to_box(drawing.zones[i].box);
      for (const drawn::Letter& letter : drawing.letters) {
        // `letter.zone` is an index into `drawing.zones`; letters of other zones would mix
        // directions.
        if (letter.zone != static_cast<i32>(i)) continue;
        region.clumps.append_at_end(new CLUMP);
        region.clumps.back()->box = to_box(letter.box);
      }
      // Zones running across were skipped above, so whatever is neither up nor down is expected to
      // be stacked.
      const VERTICAL_DIRECTION expected = drawing.zones[i].direction == drawn::Direction::up ? VERTICAL_DIRECTION::UP
                                          : drawing.zones[i].direction == drawn::Direction::down
                                              ? VERTICAL_DIRECTION::DOWN
                                              : VERTICAL_DIRECTION::STACKED;
      EXPECT_EQ(vertical_text_direction(region), expected) << scan.dpi;
    }
  }
}

// Capitals tell by their stems.
TEST(TurnedText, LabelsTell) {
  // Every label is drawn in both directions, so an answer that leans to one side fails on the
  // other.
  for (const auto& [direction, expected] : {std::pair(drawn::Direction::up, VERTICAL_DIRECTION::UP),
                                            std::pair(drawn::Direction::down, VERTICAL_DIRECTION::DOWN)})
    for (const auto& [text, size, family] :
         {std::tuple("HARBOUR OFFICE DEPARTMENT", 10, "Liberation Serif"),
          std::tuple("HARBOUR OFFICE DEPARTMENT", 10, "Liberation Sans"),
          std::tuple("Hosted by Lowe", 8, "Liberation Serif"),
          std::tuple("Population (millions)", 8, "Liberation Serif"), std::tuple("Time (s)", 8, "DejaVu Sans")}) {
      drawn::Page page{.width = 100, .height = 300};
      page.add(drawn::Text{.paragraphs = {{.text = text, .font = {.family = family, .size = static_cast<f64>(size)}}},
                           .columns = {{30, 30, 20, 250}},
                           .direction = direction});
      drawn::Drawing drawing = drawn::draw(page);
      const PIXELS image(drawing.bw);
      POLY_LIST tree;
      POLY_REGN& region = region_from_box(image.x_size(), image.y_size(), tree);
      load_outlines_into_tree(image, tree, false);
      // Makes a clump of each outline directly below the region. Separate pieces of a letter, such
      // as the dot of an i, become clumps of their own.
      for (POLY_BASE* node : region.children)
        region.clumps.append_at_end(clump_from_outline(*as_outline(node)).release());
      EXPECT_EQ(vertical_text_direction(region), expected) << text << ' ' << family;
    }
}

}  // namespace
}  // namespace zenk
