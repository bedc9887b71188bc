// What page parse makes of pictures, and of letters that no line holds.

#include <gtest/gtest.h>

#include "Engine/pcon/rectangles/polygon_rectangles.h"
#include "Engine/pparse/parse_entry.h"
#include "Engine/pparse/regions/region_statistics.h"
#include "drawn/sample_pages.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

// The order of the members matters, as they are initialised in it: the image is made from the
// drawing, and the job from image and tree. The parse runs in the constructor, so a test can ask
// for regions at once.
struct ParsedPage {
  drawn::Drawing drawing;
  PIXELS image;
  POLY_LIST tree;
  ParseJob job;

  explicit ParsedPage(const drawn::Page& page, const drawn::Scan& scan = {})
      : drawing(drawn::draw(page, scan)), image(drawing.bw), job{.image = image, .tree = tree} {
    engine_state().allow();
    EXPECT_EQ(text_decomp_image(job), ERR_OK);
  }
  // Takes pixels of the drawing as they are, since the parser gets drawing.bw without a change of
  // scale or angle.
  bool is_text(i32 x, i32 y) const {
    return std::ranges::any_of(job.text_regions, [x, y](const POLY_REGN* region) {
      return std::ranges::any_of(polygon_rectangles(*region), [x, y](const tagRECT& r) {
        return r.left <= x && x < r.right && r.top <= y && y < r.bottom;
      });
    });
  }
};

TEST(DrawnPictures, HoldNoText) {
  // Screens of newspapers and books, pale and dark: dots apart, dots that touch, holes.
  drawn::Page page{.width = 150 * drawn::mm, .height = 150 * drawn::mm};
  const f64 screens[] = {45, 65, 85};
  // Six pictures in a grid, each screen once dark at the top and once pale below. They start at x
  // = 30, 160 and 290 and are 110 wide, which leaves gaps of 20 between them.
  for (std::size_t i = 0; i < std::size(screens); ++i)
    for (const bool pale : {false, true})
      page.add(drawn::Picture{.area = {30 + 130.0 * static_cast<f64>(i), pale ? 180.0 : 30.0, 110, 130},
                              .screen = screens[i],
                              .fade = pale ? 0.5 : 0,
                              .seed = static_cast<u32>(i) + 1});
  page.add(drawn::Text{.paragraphs = {{.text = "The river below Zoar on Thursday evening"}},
                       .columns = {{30, 340, 300, 40}}});
  for (const i32 dpi : {300, 400}) {
    const ParsedPage parsed(page, {.dpi = dpi});
    // The sentence below the pictures is the one text region expected. A second region would mean
    // that dots passed for letters, or that the sentence was split.
    EXPECT_EQ(parsed.job.text_regions.size(), 1U) << dpi;
    for (const drawn::Letter& letter : parsed.drawing.letters)
      EXPECT_TRUE(parsed.is_text((letter.box.left + letter.box.right) / 2, (letter.box.top + letter.box.bottom) / 2));
  }
}

TEST(DrawnPictures, LeaveLightHeadingsText) {
  // The first case is the one that stays text; each of the others spoils one condition: the light
  // flag, the line score, or the height. The last even has a better score than the heading, so its
  // height of 6 must be what demotes it.
  const struct {
    const char* what;
    bool light;
    i16 score;
    i32 height;
    REGION_TYPE type;
  } cases[] = {
      {"heading", true, 6, 40, TEXT_REGN},
      {"dark label", false, 6, 40, CONT_GR_REGN},
      {"shapes in no line", true, 1, 40, CONT_GR_REGN},
      {"paper between dots", true, 20, 6, CONT_GR_REGN},
  };
  for (const auto& c : cases) {
    BOXED_CLUMPS page({{100, 100, 120, 100 + c.height},
                       {130, 100, 150, 100 + c.height},
                       {160, 100, 180, 100 + c.height},
                       {190, 100, 210, 100 + c.height}});
    // demote_small_text_regions changes the type in place, so the region has to start as text for
    // the expected type to say anything.
    page.region.type = TEXT_REGN;
    region_set_flags(page.region, POLY_REGN::INVERSE, c.light);
    for (CLUMP* clump : page.clumps) clump->line_score = c.score;
    demote_small_text_regions(page.tree, 800, 30);
    EXPECT_EQ(page.region.type, c.type) << c.what;
  }
}

TEST(DrawnPictures, AreNotMadeOfSingleLetters) {
  drawn::Page page{.width = 150 * drawn::mm, .height = 100 * drawn::mm};
  page.add(drawn::Comb{.area = {40, 40, 240, 22}, .text = "UPPER EAST", .teeth = 1, .framed = true});
  page.add(drawn::Text{.paragraphs = {{.text = "8", .align = drawn::Align::centre}}, .columns = {{40, 200, 240, 20}}});
  const ParsedPage parsed(page);
  for (const drawn::Letter& letter : parsed.drawing.letters)
    EXPECT_TRUE(parsed.is_text((letter.box.left + letter.box.right) / 2, (letter.box.top + letter.box.bottom) / 2))
        << static_cast<char>(letter.character);
  // Regions of other kinds are allowed here, as the frame and teeth of the comb may well become
  // some. Just PICTURE_REGN is ruled out.
  for (const POLY_REGN* region : parsed.job.nontext_regions) EXPECT_NE(region->type, PICTURE_REGN);
}

}  // namespace
}  // namespace zenk
