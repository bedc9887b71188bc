// Words by what is known of each letter, as test runs want them.
#include <gtest/gtest.h>

#include <vector>

#include "Core/ocrclass/places/box_grid.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/blocking/lines/line_clump_links.h"
#include "Engine/words/breaks/word_breaks.h"
#include "tests/blocking/read_page.h"

namespace zenk {
namespace {

TEST(WordBreaks, FollowTheReferenceBoxes) {
  drawn::Page description{.width = 420, .height = 200};
  description.add(drawn::Text{.paragraphs = {{.text = PROSE}}, .columns = {{40, 40, 340, 140}}});
  const drawn::Drawing drawing = drawn::draw(description, {});
  ReadPage page(drawing.bw);
  ASSERT_EQ(page.texts.size(), 1u);

  std::vector<XY_BOX> boxes;
  i32 word = -1;
  for (const drawn::Letter& letter : drawing.letters) {
    const drawn::Point from = page.seen({static_cast<f64>(letter.box.left), static_cast<f64>(letter.box.top)});
    const drawn::Point to = page.seen({static_cast<f64>(letter.box.right), static_cast<f64>(letter.box.bottom)});
    boxes.push_back({.left = static_cast<u16>(from.x),
                     .right = static_cast<u16>(to.x - 1),
                     .top = static_cast<u16>(from.y),
                     .bottom = static_cast<u16>(to.y - 1),
                     .code = 'x',
                     .spacing = static_cast<u16>(letter.word != word)});
    word = letter.word;
  }
  std::vector<const XY_BOX*> grid;
  for (const XY_BOX& box : boxes) grid.push_back(&box);
  grid_build_global(grid);
  POLY_REGN& region = *page.texts.front();
  lines_take_clumps(region);
  word_breaks_from_reference(page.texts);
  grid_free_global();

  EXPECT_EQ(region.words.size(), drawing.words.size() + 1);  // the last one is empty
  EXPECT_EQ(region.lines.size(), drawing.lines.size());
  for (const LINE_REC* line : region.lines) EXPECT_TRUE(clump_test_flags(*line->last_clump, CLUMP::LINE_END));
}

}  // namespace
}  // namespace zenk
