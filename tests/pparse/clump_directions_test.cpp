/*
 * Lays out boxes as letters, runs search_neighbourhood on their region and checks the direction
 * that each clump ends up with. The small layouts have one right answer for all clumps, and the
 * call also returns whether any of them is vertical. A drawn page with lines and columns allows a
 * few errors. Random boxes have no right answer, so there the test checks that no outline is lost
 * or doubled.
 */
#include "Engine/pparse/neighbours/clump_directions.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Engine/pparse/neighbours/neighbour_search.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "drawn/sample_pages.h"
#include "tests/core/boxed_clumps.h"
#include "tests/pparse/drawn_clumps.h"

namespace zenk {
namespace {

// The values have to match those that clump_direction_code returns.
constexpr int HORIZONTAL = 1, VERTICAL = 2;

// Letters of 20 x 24 pixels, so far from the next to the right and below.
std::vector<I2BOX> letters(i32 columns, i32 rows, i32 gap_x, i32 gap_y) {
  // With gaps of 5 and 20 the letters start at x 100, 125, 150 and at y 100, 144, 188. Boxes come
  // row by row, which the cases below rely on when they change single ones.
  std::vector<I2BOX> boxes;
  for (i32 row = 0; row < rows; ++row)
    for (i32 column = 0; column < columns; ++column) {
      const i32 x = 100 + column * (20 + gap_x), y = 100 + row * (24 + gap_y);
      boxes.push_back({x, y, x + 20, y + 24});
    }
  return boxes;
}

struct DirectionCase {
  const char* name;
  std::vector<I2BOX> boxes;
  int direction;
  bool in_cell = false;
};

TEST(ClumpDirections, ClumpsFollowTheirNearestNeighbours) {
  std::vector<I2BOX> with_colon = letters(9, 1, 5, 0);
  // The fifth letter, at 200 to 220, gives way to two dots one above the other, both within the
  // line's height of 100 to 124.
  with_colon[4] = {208, 104, 214, 109};
  with_colon.push_back({208, 117, 214, 122});
  std::vector<I2BOX> figures = letters(1, 9, 0, 12);
  // Nine boxes of 60 x 24 stand 12 apart with nothing beside them, so their shape must outweigh
  // the neighbours above and below.
  for (I2BOX& figure : figures) figure.x1 = figure.x0 + 60;
  std::vector<I2BOX> cell = letters(6, 3, 5, 30);
  // Two full rows of six remain and a single letter below them.
  cell.resize(13);
  const DirectionCase cases[] = {
      {"one line", letters(8, 1, 5, 0), HORIZONTAL},
      {"one column", letters(1, 8, 0, 5), VERTICAL},
      {"lines", letters(8, 8, 5, 20), HORIZONTAL},
      {"columns", letters(8, 8, 20, 5), VERTICAL},
      {"a single clump", letters(1, 1, 0, 0), HORIZONTAL},
      {"figures that have grown together", figures, HORIZONTAL},
      {"figures whose digits touch", letters(3, 9, 0, 12), HORIZONTAL},
      {"a colon in its line", with_colon, HORIZONTAL},
      {"a small cell", cell, HORIZONTAL, true},
  };
  for (const DirectionCase& c : cases) {
    BOXED_CLUMPS page(c.boxes);
    if (c.in_cell) page.region.type = CELL_REGN;
    const bool any_vertical = search_neighbourhood(page.region, 300, {.flags = DECOMP_VERTICAL});
    EXPECT_EQ(any_vertical, c.direction == VERTICAL) << c.name;
    for (const CLUMP* clump : page.region.clumps) EXPECT_EQ(clump_direction_code(*clump), c.direction) << c.name;
  }
}

// The first letter is a stem 14 wide and 60 high with its dot right above, which by itself looks
// like a piece of a column. The next letter is 8 pixels away and the other word 40, and these must
// draw both parts into the line.
TEST(ClumpDirections, AWordKeepsItsFirstLetterAmongColumns) {
  std::vector<I2BOX> boxes = letters(9, 9, 20, 5);
  const std::size_t columns = boxes.size();
  // "in" and another word, in large print.
  boxes.insert(boxes.end(), {{600, 520, 614, 580}, {600, 500, 614, 510}, {622, 520, 660, 580}});
  for (i32 x = 700; x < 1000; x += 48) boxes.push_back({x, 520, x + 40, 580});
  BOXED_CLUMPS page(boxes);
  search_neighbourhood(page.region, 300, {.flags = DECOMP_VERTICAL});
  // The first 81 boxes are the columns; page.clumps is read in the order of the boxes.
  for (std::size_t i = 0; i < boxes.size(); ++i)
    EXPECT_EQ(clump_direction_code(*page.clumps[i]), i < columns ? VERTICAL : HORIZONTAL) << i - columns;
}

TEST(ClumpDirections, ColumnsBesideLinesOnADrawnPage) {
  for (const i32 dpi : {200, 300}) {
    drawn::Drawing drawing = drawn::draw(drawn::vertical_page(), {.dpi = dpi});
    DRAWN_CLUMPS page(drawing);
    EXPECT_TRUE(search_neighbourhood(page.region, dpi, {.force_vertical = true}));
    for (const drawn::Zone& zone : drawing.zones) {
      const int direction = zone.direction == drawn::Direction::across ? HORIZONTAL : VERTICAL;
      i32 right = 0, wrong = 0;
      for (const CLUMP* clump : page.region.clumps)
        if (to_box(zone.box).contains(clump->box) && !clump_test_flags(*clump, CLUMP::NO_DIRECTION))
          ++(clump_direction_code(*clump) == direction ? right : wrong);
      // Without this a zone in which nothing was found would pass.
      EXPECT_GT(right, 10);
      // The division rounds down: fewer than 200 right ones allow no error, 400 allow two.
      EXPECT_LE(wrong, right / 200) << "zone of " << right + wrong << " at " << dpi;
    }
  }
}

// Whatever lies on the page: clumps come back once, as large as their outlines.
TEST(ClumpDirections, NothingIsLostInDirt) {
  std::mt19937 random(1);
  // Taking the remainder of the generator's own output gives the same boxes with every standard
  // library.
  const auto below = [&random](u32 n) { return static_cast<i32>(random() % n); };
  for (i32 round = 0; round < 40; ++round) {
    std::vector<I2BOX> boxes;
    // Every fourth round has boxes of up to 120 pixels instead of 24. These rounds are even, so
    // large boxes are not tried in a cell.
    const u32 size = round % 4 == 0 ? 120 : 24;
    for (i32 i = 0; i < 400; ++i) {
      const i32 x = below(800), y = below(800);
      // The added 1 keeps boxes from being empty.
      boxes.push_back({x, y, x + 1 + below(size), y + 1 + below(size)});
    }
    BOXED_CLUMPS page(boxes);
    if (round % 2) page.region.type = CELL_REGN;
    search_neighbourhood(page.region, round % 3 ? 300 : 600, {.flags = DECOMP_VERTICAL});
    std::size_t outlines = 0;
    for (const CLUMP* clump : page.region.clumps) {
      I2BOX box;
      // The clump's box must be the exact union, however often clumps were joined or split on the
      // way.
      for (const POLY_STEP* outline : clump->outlines) box |= outline->box;
      EXPECT_EQ(clump->box, box);
      outlines += clump->outlines.size();
    }
    const i64 in_bands = std::ranges::count_if(
        page.region.children, [](const POLY_BASE* node) { return !poly_test_flag(*node, POLY_CLUMP); });
    // Nodes without POLY_CLUMP are in no clump, so both counts must add up to the 400 boxes; a
    // lost outline makes the sum too small and a doubled one too large.
    EXPECT_EQ(outlines + static_cast<std::size_t>(in_bands), boxes.size());
  }
}

}  // namespace
}  // namespace zenk
