// Whether blocking tells a page that lies on its side.
#include <gtest/gtest.h>

#include "drawn/sample_pages.h"
#include "tests/blocking/read_page.h"

namespace zenk {
namespace {

// Parses the image and lets blocking decide with orientation_known off. The image goes straight to
// the parser and not through LoadPage, so no loading step can turn it first.
i32 is_landscape(CImage& image) {
  const PIXELS pixels(image);
  POLY_LIST tree, columns;
  ParseJob parse{.image = pixels, .tree = tree};
  EXPECT_EQ(text_decomp_image(parse), ERR_OK);
  std::size_t clumps = 0;
  for (const POLY_REGN* region : parse.text_regions) clumps += region->clumps.size();
  BlockingJob job{.image = pixels,
                  .tree = tree,
                  .text_regions = parse.text_regions,
                  .nontext_regions = parse.nontext_regions,
                  .columns = columns,
                  .orientation_known = false};
  const i32 answer = BlockingPipeline(job);
  // Taking away the clumps that are there now must leave zero, so none was lost or added. Should
  // there be more than before, the unsigned count wraps around and still fails the check below.
  // For an answer of 0 the count does not matter.
  if (answer == 1)  // the page is left as it was
    for (const POLY_REGN* region : parse.text_regions) clumps -= region->clumps.size();
  EXPECT_TRUE(answer == 0 || clumps == 0);
  return answer;
}

// Each page is read upright and turned both ways, so neither direction can pass for upright.
TEST(PageOrientation, IsToldByTheLinesOfText) {
  constexpr int TURN_RIGHT = 2, TURN_LEFT = 4;  // codes of RotateImageArea
  engine_state().allow();
  for (const drawn::Page& page : {drawn::columns_page(2), drawn::letter_page(), drawn::table_page()}) {
    drawn::Drawing drawing = drawn::draw(page, {.dpi = 200});
    EXPECT_EQ(is_landscape(drawing.bw), 0);
    for (const int turn : {TURN_RIGHT, TURN_LEFT}) {
      CImage turned;
      ASSERT_TRUE(drawing.bw.RotateImageArea(turned, nullptr, turn));
      EXPECT_EQ(is_landscape(turned), 1);
    }
  }
}

}  // namespace
}  // namespace zenk
