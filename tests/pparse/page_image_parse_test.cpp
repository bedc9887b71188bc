/*
 * Draws one-bit pages pixel by pixel, runs decomp_image over them and reads back the job's
 * speckled verdict and the children left in the region tree. The parameterised test pins the
 * limits of that verdict, the other one which marks survive on a busy page. Both call
 * engine_state().allow() before parsing and give the job a clump callback that returns 0.
 */
#include "Engine/pparse/page_image_parse.h"

#include <gtest/gtest.h>

#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

struct SPECKS {
  i32 width, height;  // of the page
  i32 count;          // bars, each in a row of its own
  i32 length;         // pixels
  bool speckled;
};

void PrintTo(const SPECKS& s, std::ostream* out) {
  *out << s.count << " bars of " << s.length << " on " << s.width << " x " << s.height;
}

class SpeckledPage : public testing::TestWithParam<SPECKS> {};

TEST_P(SpeckledPage, IsToBeCleaned) {
  engine_state().allow();
  const auto [width, height, count, length, speckled] = GetParam();
  PIXELS page = empty_bitmap(width, height);
  // Bars in a row keep one white pixel between them, and rows are two apart, so no two bars touch.
  // At width 1000 and length 1 that is 999 / 2 = 499 bars in a row. Pixels are toggled, so a
  // position hit twice would turn white again.
  const i32 in_row = (width - 1) / (length + 1);
  for (i32 i = 0; i < count; ++i)
    for (i32 x = 0; x < length; ++x) toggle_pixel(page, i % in_row * (length + 1) + x, i / in_row * 2 + 1);
  // The second round has the test switched off: even a page over the limit must then come back
  // unspeckled.
  for (const bool tested : {true, false}) {
    POLY_LIST tree;
    region_from_box(width, height, tree);
    ParseJob job{.image = page, .tree = tree, .despeckle_test = tested};
    job.clump_callback = [](i32, i32, i32, i32, i32, i32, i32, void*) -> i32 { return 0; };
    decomp_image(job);
    EXPECT_EQ(job.speckled, tested && speckled);
    // A page found speckled must leave the root region without children.
    EXPECT_TRUE(!job.speckled || tree.front()->children.empty());
  }
}

INSTANTIATE_TEST_SUITE_P(Limits, SpeckledPage,
                         testing::Values(SPECKS{1000, 1000, 20000, 1, false}, SPECKS{1000, 1000, 20001, 1, true},
                                         SPECKS{2000, 2000, 200, 400, false}, SPECKS{2000, 2000, 201, 400, true},
                                         SPECKS{2000, 2000, 201, 399, false},
                                         SPECKS{1000, 1000, 201, 450, false}));  // too small to tell

TEST(PageImageParse, BusyPagesLoseTheirSmallestSpecks) {
  engine_state().allow();
  PIXELS page = empty_bitmap(2000, 2000);
  // The dots fill 100 rows of 600, three pixels apart both ways, so none touch even diagonally.
  // The bar of three pixels at row 1900 is the one mark expected to survive, hence the area of 3.
  for (i32 i = 0; i < 60000; ++i) toggle_pixel(page, i % 600 * 3, i / 600 * 3);
  for (i32 x = 0; x < 3; ++x) toggle_pixel(page, x, 1900);
  POLY_LIST tree;
  const POLY_REGN& region = region_from_box(2000, 2000, tree);
  ParseJob job{.image = page, .tree = tree};
  job.clump_callback = [](i32, i32, i32, i32, i32, i32, i32, void*) -> i32 { return 0; };
  decomp_image(job);
  ASSERT_EQ(region.children.size(), 1);
  EXPECT_EQ(region.children.front()->area, 3);
}

}  // namespace
}  // namespace zenk
