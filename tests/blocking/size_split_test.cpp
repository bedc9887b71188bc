// Regions whose text changes its size.
#include "Engine/blocking/tidy/size_split.h"

#include <gtest/gtest.h>

#include "Engine/blocking/grid/make_lines.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

// So many clumps of each region that is left, from top to bottom.
std::vector<int> split(const std::vector<I2BOX>& letters) {
  BOXED_CLUMPS text(letters, 2000, 1000);
  for (CLUMP* clump : text.clumps) clump->band_top = clump->box.y0, clump->band_bottom = clump->box.y1;
  text.region.type = TEXT_REGN;
  auto* page = new POLY_REGN;  // regions stand in a tree
  text.tree.unlink(&text.region);
  text.tree.append_at_end(page);
  page->children.append_at_end(&text.region);
  text.region.parent = page;
  REGION_LIST regions{&text.region};
  MakeLines(regions, 300);
  size_split_stage(regions, 300, false);
  std::vector<int> counts;
  for (const POLY_REGN* region : regions) {
    counts.push_back(0);
    for (const LINE_REC* line : region->lines) counts.back() += blocking_of(*line).clumps.size();
    EXPECT_EQ(region->children.size(), counts.back());  // outlines go with their clumps
  }
  return counts;
}

// Strokes: a block would pass for no letter.
void add_lines(std::vector<I2BOX>& letters, i32 top, i32 lines, i32 size, i32 count) {
  const i32 width = (size + 6) / 7;
  for (i32 line = 0; line < lines; ++line)
    for (i32 i = 0; i < count; ++i) {
      const i32 x = 100 + i * (width + width / 2 + 1), y = top + line * size * 2;
      letters.push_back({x, y, x + width, y + size});
    }
}

TEST(SizeSplit, PartsAHeadingFromItsText) {
  std::vector<I2BOX> letters;
  add_lines(letters, 100, 1, 50, 20);
  add_lines(letters, 220, 10, 20, 40);
  EXPECT_EQ(split(letters), (std::vector<int>{20, 400}));
}

TEST(SizeSplit, LeavesTextOfOneSize) {
  std::vector<I2BOX> letters;
  add_lines(letters, 100, 2, 30, 20);
  add_lines(letters, 220, 10, 20, 40);
  EXPECT_EQ(split(letters), (std::vector<int>{440}));
}

}  // namespace
}  // namespace zenk
