/*
 * Measures outlines traced from small drawn bitmaps and holds the results against pixel counts or
 * figures worked out by hand. A TRACED offers the outlines both as a tree under `root` and as a
 * flat `outlines` list, and the tests hand entries of either to the functions being checked.
 * Coordinates name the lines between pixels, so the far sides of a box lie one past its last
 * pixel. Several results land in variables or vectors of the caller, so what these hold before a
 * call matters.
 */
#include "Core/ocrclass/outlines/outline_profiles.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

TEST(OutlineProfiles, RowsHoldTheInkOfTheTree) {
  const PIXELS noise = draw_noise(120, 90, 6, 45, 5);
  const TRACED traced(noise);
  constexpr I2BOX BOX(31, 20, 77, 60);
  std::vector<i32> ink(40), in_box(40), expected_ink(40), expected_in_box(40);
  // Both vectors are carried from one top-level outline to the next, so the two functions have to
  // add to what is already there. Holes and islands must come in through the tree below each node,
  // because the count underneath looks at the pixels themselves.
  for (const POLY_BASE* node : traced.root.children) {
    outline_row_ink(*as_outline(node), BOX.y0, true, ink);
    outline_row_fill_widths(*as_outline(node), BOX, 255, in_box);
  }
  for (i32 y = BOX.y0; y < BOX.y1; ++y)
    for (i32 x = 0; x < 120; ++x) {
      const std::size_t row = static_cast<std::size_t>(y - BOX.y0);
      expected_ink[row] += is_ink(noise, x, y);
      expected_in_box[row] += is_ink(noise, x, y) && x >= BOX.x0 && x < BOX.x1;
    }
  EXPECT_EQ(ink, expected_ink);
  EXPECT_EQ(in_box, expected_in_box);
}

TEST(OutlineProfiles, DepthCountsLevelsOfChildren) {
  const TRACED rings(bitmap_of({
      "#######",
      "#.....#",
      "#.###.#",
      "#.#.#.#",
      "#.###.#",
      "#.....#",
      "#######",
  }));
  // Row 3 reads `#.#.#.#`. Depth 0 fills the outer outline, 7; depth 1 takes off its hole of 5,
  // leaving 2; depth 2 adds the 3 of the inner ring, making 5; depth 3 takes off that ring's hole,
  // leaving 4. Depth 4 finds no further level and stays at 4.
  const i32 middle_row[] = {7, 2, 5, 4, 4};
  for (int depth = 0; depth < 5; ++depth) {
    i32 width = 0;
    outline_row_fill_widths(*rings.outlines.at(0), {0, 3, 7, 4}, depth, {&width, 1});
    EXPECT_EQ(width, middle_row[depth]) << depth;
  }
}

std::vector<I2COORD> points_of(const POLY_STEP& outline) {
  std::vector<I2COORD> points;
  for_each_step(outline, [&](i32 x, i32 y, int) { points.push_back({static_cast<i16>(x), static_cast<i16>(y)}); });
  return points;
}

// Every pair, compared one by one.
NEAREST_POINTS nearest_pair(const POLY_STEP& a, const POLY_STEP& b) {
  NEAREST_POINTS nearest;
  for (const I2COORD p : points_of(a))
    for (const I2COORD q : points_of(b)) {
      const i32 d = (p.x - q.x) * (p.x - q.x) + (p.y - q.y) * (p.y - q.y);
      // Strictly less, so that among equal distances the pair met first stays: the earliest point
      // on `a`, then the earliest on `b`. The test compares the points too, so ties matter.
      if (d < nearest.distance2) nearest = {d, p, q};
    }
  return nearest;
}

TEST(OutlineProfiles, NearestPointsAreTheFirstOfAllPairs) {
  for (u32 seed = 0; seed < 6; ++seed) {
    const TRACED traced(draw_noise(160, 120, 7, 25, seed));
    // Trying all pairs of points is slow, so `a` meets just every seventh outline, beginning at
    // another index for each seed.
    for (const POLY_STEP* a : traced.outlines)
      for (std::size_t i = seed; i < traced.outlines.size(); i += 7) {
        const POLY_STEP& b = *traced.outlines[i];
        const NEAREST_POINTS found = outline_nearest_points(*a, b), expected = nearest_pair(*a, b);
        ASSERT_EQ(found.distance2, expected.distance2);
        ASSERT_EQ(found.a, expected.a);
        ASSERT_EQ(found.b, expected.b);
        // Asked from the point found on `a`, the search along `b` must land on the same partner.
        // Field `a` of this result holds the point on `b`.
        const NEAREST_POINTS of_one = outline_nearest_point(b, expected.a);
        ASSERT_EQ(of_one.distance2, expected.distance2);
        ASSERT_EQ(of_one.a, expected.b);
      }
  }
}

TEST(OutlineProfiles, ExtentsInsideStripes) {
  const TRACED traced(bitmap_of({
      "....####....",
      "....####....",
      "############",
      "############",
      "..##....##..",
      "..##....##..",
  }));
  const POLY_STEP& outline = *traced.outlines.at(0);
  // Rows 4 and 5 hold two legs, at x 2 to 4 and 8 to 10. Limits 3 and 7 keep 3 to 4 of the left
  // leg, limits 5 and 9 keep 8 to 9 of the right one. The band from 3 to 3 has no height and still
  // reports the full width of 12.
  const struct {
    i32 y_lo, y_hi, a, b;
    I2BOX box;
  } bands[] = {
      {0, 1, -100, 100, {4, 0, 8, 1}},  {3, 3, -100, 100, {0, 3, 12, 3}},
      {5, 6, -100, 100, {2, 5, 10, 6}}, {5, 6, 3, 7, {3, 5, 4, 6}},  // ink reaches across the left limit
      {5, 6, 5, 9, {8, 5, 9, 6}},                                    // and here across the right one
  };
  for (const auto& band : bands) {
    I2BOX box;
    outline_x_extent_in_yband(outline, band.y_lo, band.y_hi, box, band.a, band.b);
    EXPECT_EQ(box, band.box) << band.y_lo << " " << band.a;
  }
  I2BOX box;
  outline_y_extent_in_xrange(outline, 9, 9, box);
  EXPECT_EQ(box, (I2BOX{9, 2, 9, 6}));
  // At x 6 the ink lies between edges at y 0 and 4, and the bounds come back one inside them, as 1
  // and 3.
  i32 lo = -10, hi = 10;
  outline_column_bounds(outline, {6, 1}, lo, hi);
  EXPECT_EQ(lo, 1);
  EXPECT_EQ(hi, 3);
}

TEST(OutlineProfiles, EdgesAboveInsideAndBelowABox) {
  const TRACED traced(bitmap_of({
      "######",
      "#.....",
      "###...",
      "#.....",
      "#####.",
      "#.....",
      "######",
  }));
  std::vector<i32> upper(3), lower(3), above(3), below(3);
  outline_column_edges(*traced.outlines.at(0), {2, 2, 5, 5}, upper, lower, above, below);
  constexpr i32 NONE = 2147483647;
  EXPECT_EQ(above, (std::vector<i32>{1, 1, 1}));
  EXPECT_EQ(upper, (std::vector<i32>{2, 4, 4}));
  EXPECT_EQ(lower, (std::vector<i32>{5, 5, 5}));
  EXPECT_EQ(below, (std::vector<i32>{6, 6, 6}));
  // The vectors still hold the first results, so the call has to overwrite them. Above this box
  // there is just the edge at 0, where ink begins rather than ends, so `above` reports the
  // smallest i32. In the same way `below` passes over y 5, where the bar of row 4 ends, and takes
  // 6, where ink begins again.
  outline_column_edges(*traced.outlines.at(0), {3, 1, 6, 4}, upper, lower, above, below);
  EXPECT_EQ(above, (std::vector<i32>{-NONE - 1, -NONE - 1, -NONE - 1}));
  EXPECT_EQ(lower, (std::vector<i32>{4, 4, 1}));
  EXPECT_EQ(below, (std::vector<i32>{6, 6, 6}));
}

// A frame of the given size whose corners are cut along diagonals.
PIXELS cut_box(i32 width, i32 height, i32 cut) {
  PIXELS bitmap = empty_bitmap(width, height);
  // A pixel is drawn when its distances to the nearer upright side and to the nearer level side
  // add up to at least `cut`. A cut of 3 takes 3 + 2 + 1 = 6 pixels from each corner.
  for (i32 y = 0; y < height; ++y)
    for (i32 x = 0; x < width; ++x)
      if (std::min(x, width - 1 - x) + std::min(y, height - 1 - y) >= cut) toggle_pixel(bitmap, x, y);
  return bitmap;
}

TEST(OutlineProfiles, BoxShapes) {
  // After a cut of 40 a side of 300 keeps 220 straight, about 73%, and a side of 250 keeps 170,
  // which is 68% and too little for margins of 2. Margins of 40 take in the cut corners, so four
  // sides count again.
  const struct {
    i32 width, height, cut;
    I2COORD margins;
    bool rectangular, rounded;
    int sides;
  } cases[] = {
      {300, 250, 0, {2, 2}, true, false, 4},
      {300, 250, 40, {2, 2}, false, true, 2},  // the shorter sides have lost too much of their length
      {300, 250, 40, {40, 40}, true, true, 4},
      {300, 250, 90, {2, 2}, false, false, 0},
      {100, 9, 0, {2, 2}, false, false, 0},  // too flat to tell
      {190, 300, 40, {2, 2}, false, false, 2},
  };
  for (const auto& c : cases) {
    const TRACED traced(cut_box(c.width, c.height, c.cut));
    const POLY_STEP& outline = *traced.outlines.at(0);
    int sides = 0;
    EXPECT_EQ(outline_is_rectangular(outline, c.margins, &sides), c.rectangular) << c.width << " " << c.cut;
    EXPECT_EQ(sides, c.sides) << c.width << " " << c.cut;
    EXPECT_EQ(outline_is_rounded_frame(outline), c.rounded) << c.width << " " << c.cut;
  }
  const TRACED box(cut_box(20, 10, 0));
  EXPECT_EQ(outline_diagonal_extremes(*box.outlines.at(0)),
            (std::array<I2COORD, 4>{{{0, 0}, {0, 10}, {20, 10}, {20, 0}}}));
}

}  // namespace
}  // namespace zenk
