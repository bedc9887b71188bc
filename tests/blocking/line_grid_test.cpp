// What the line grid tells about a page, and what it takes away: clumps alone.
#include <gtest/gtest.h>

#include <algorithm>

#include "Engine/blocking/grid/grid_line_finder.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

using BOXES = std::vector<I2BOX>;

// Lines of letters, 20 wide and 26 apart, with baselines 44 apart.
void add_text(BOXES& boxes, i32 left, i32 letters, i32 lines) {
  for (i32 line = 0; line < lines; ++line)
    for (i32 i = 0; i < letters; ++i)
      boxes.push_back({left + 26 * i, 200 + 44 * line, left + 26 * i + 20, 220 + 44 * line});
}

// Runs the finder once, on construction. It fills `columns` and takes clumps out of the region in
// `text`, so tests read both results from here.
struct FOUND_GRID {
  BOXED_CLUMPS text;
  GRID_RESULT_LISTS columns;

  explicit FOUND_GRID(const BOXES& boxes) : text(boxes, 2000, 2000) {
    POLY_REGN* const regions[] = {&text.region};
    GridLineFinder(regions, columns, 300);
  }
  bool has(const I2BOX& box) const {
    return std::ranges::any_of(text.region.clumps, [&box](const CLUMP* clump) { return clump->box == box; });
  }
};

TEST(LineGrid, FindsTheMarginsOfColumns) {
  // The last letter adds only its own 20 pixels and not the full step of 26: 26 * 24 - 6 = 618.
  // The right margins are therefore due at 718 and 1418.
  constexpr i32 LETTERS = 24, FIRST = 100, SECOND = 800, WIDTH = 26 * LETTERS - 6;
  BOXES boxes;
  add_text(boxes, FIRST, LETTERS, 20);
  add_text(boxes, SECOND, LETTERS, 20);
  const FOUND_GRID grid(boxes);
  EXPECT_EQ(grid.text.region.clumps.size(), boxes.size());
  const auto offsets = [&](ALIGNMENT_KIND kind) {
    std::vector<i32> found;
    // Adding a half before the cast rounds to the nearest pixel, as the offsets are positive.
    for (const LSQ_ROW* line : grid.columns[kind]) found.push_back(static_cast<i32>(line->offset + 0.5));
    return found;
  };
  EXPECT_EQ(offsets(LEFT_MARGINS), (std::vector<i32>{FIRST, SECOND}));
  EXPECT_EQ(offsets(RIGHT_MARGINS), (std::vector<i32>{FIRST + WIDTH, SECOND + WIDTH}));
  EXPECT_EQ(grid.columns.pitch, 26);

  // The gap from 708 to 810 crosses the margins at 718 and 800. The next one, from 110 to 708,
  // stays inside the first column, and the last lies at y 1500, far below the text, which ends at
  // 1056.
  EXPECT_TRUE(gap_crosses_grid_rule(grid.columns, FIRST + WIDTH - 10, SECOND + 10, 300, 320));
  EXPECT_FALSE(gap_crosses_grid_rule(grid.columns, FIRST + 10, FIRST + WIDTH - 10, 300, 320));
  EXPECT_FALSE(gap_crosses_grid_rule(grid.columns, FIRST + WIDTH - 10, SECOND + 10, 1500, 1520));
}

TEST(LineGrid, TakesBarsAndKeepsColumnsOfOnes) {
  BOXES boxes;
  add_text(boxes, 100, 20, 20);
  add_text(boxes, 900, 20, 20);
  const std::size_t letters = boxes.size();
  // One stroke beside each line leaves 24 pixels of white between strokes, as a column of ones
  // does. The 40 strokes further down leave only 2 and so form a broken bar.
  for (i32 i = 0; i < 20; ++i) boxes.push_back({750, 200 + 44 * i, 754, 220 + 44 * i});
  EXPECT_EQ(FOUND_GRID(boxes).text.region.clumps.size(), boxes.size());
  boxes.resize(letters);
  for (i32 i = 0; i < 40; ++i) boxes.push_back({750, 200 + 22 * i, 754, 220 + 22 * i});
  EXPECT_EQ(FOUND_GRID(boxes).text.region.clumps.size(), letters);
}

TEST(LineGrid, TakesTheDotsOfLinesToWriteOn) {
  BOXES boxes;
  add_text(boxes, 100, 20, 4);
  // The stop stands 10 pixels after the last letter of the first line, with its foot on that
  // baseline at 220. It is about as small as the dots of the row at y 600, so size alone cannot
  // tell them apart.
  const I2BOX full_stop{624, 216, 628, 220};
  boxes.push_back(full_stop);
  const std::size_t letters = boxes.size();
  for (i32 x = 100; x < 700; x += 8) boxes.push_back({x, 600, x + 4, 602});
  const FOUND_GRID grid(boxes);
  EXPECT_EQ(grid.text.region.clumps.size(), letters);
  EXPECT_TRUE(grid.has(full_stop));
}

// In close-set text the descender of the line above stands nearer than the stem that the dot belongs to.
TEST(LineGrid, DotsBelongToTheStemBelow) {
  BOXES boxes;
  add_text(boxes, 100, 20, 1);
  boxes.push_back({640, 200, 660, 232});
  // The descender ends 2 pixels to the left of the dot, while the stem begins 3 pixels below it.
  const I2BOX dot{662, 226, 666, 231}, stem{661, 234, 667, 256};
  boxes.insert(boxes.end(), {dot, stem});
  BOXED_CLUMPS text(boxes, 2000, 2000);
  POLY_REGN* const regions[] = {&text.region};
  grid_filter_clumps(regions, 300);
  // The dot is the last but one of the clumps, in the order of `boxes`. Its band must reach down
  // to the foot of the stem at 256.
  EXPECT_EQ(text.clumps[text.clumps.size() - 2]->band_bottom, stem.y1);
}

TEST(LineGrid, MakesLinesThatFollowTheSlope) {
  constexpr i32 LINES = 12, LETTERS = 60;
  for (const f64 slope : {0.0, 0.02, -0.02}) {
    BOXES boxes;
    for (i32 line = 0; line < LINES; ++line)
      for (i32 i = 0; i < LETTERS; ++i) {
        // Over the 59 steps of a line a slope of 0.02 makes about 31 pixels, more than the 24
        // between lines, so a level row would run into the next line. Every fourth letter is 8
        // pixels taller, as ascenders are.
        const i32 x = 100 + 26 * i, y = 200 + 44 * line + static_cast<i32>(slope * x);
        boxes.push_back({x, y - (i % 4 ? 0 : 8), x + 20, y + 20});
      }
    BOXED_CLUMPS text(boxes, 2000, 1000);
    // The filter that the test above runs is left out here, so each clump gets its own box as its
    // band.
    for (CLUMP* clump : text.clumps) clump->band_top = clump->box.y0, clump->band_bottom = clump->box.y1;
    POLY_REGN* const regions[] = {&text.region};
    EXPECT_NEAR(grid_make_lines(regions, 300), slope, 0.003);
    EXPECT_EQ(text.region.lines.size(), LINES) << slope;
    for (const LINE_REC* line : text.region.lines) EXPECT_EQ(blocking_of(*line).clumps.size(), LETTERS) << slope;
  }
}

}  // namespace
}  // namespace zenk
