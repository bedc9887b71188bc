/*
 * Checks measures of single outlines against numbers worked out by hand or by a slow, plain
 * method. Shapes are drawn by toggling, so a box within a box is a hole and a third one is ink
 * again; the result is traced and its first outline measured. The tests of drawings also set flags
 * on the outlines, and there the order of the calls counts.
 */
#include "Engine/pparse/clumps/shape_measures.h"

#include <gtest/gtest.h>

#include <limits>

#include "Core/ocrclass/outlines/outline_drawing.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

void draw(PIXELS& bitmap, const I2BOX& box) {
  for (i32 y = box.y0; y < box.y1; ++y)
    for (i32 x = box.x0; x < box.x1; ++x) toggle_pixel(bitmap, x, y);
}

TRACED traced(i32 width, i32 height, const std::vector<I2BOX>& boxes) {
  PIXELS bitmap = empty_bitmap(width, height);
  for (const I2BOX& box : boxes) draw(bitmap, box);
  return TRACED(bitmap);
}

TEST(ShapeMeasures, CompactnessAndStrokeWidth) {
  const TRACED bar = traced(700, 20, {{5, 5, 685, 15}});
  const POLY_STEP& outline = *bar.outlines[0];
  // The edge is 2 * (680 + 10) = 1380 and the ink 6800, so 1380 * 1380 / (16 * 6800) - 17 is about
  // 0.504.
  EXPECT_NEAR(clump_compactness(outline), 0.5, 0.1);  // 68 times as long as thick
  // Twice the ink divided by the edge: 13600 / 1380 = 9.855, a little less than the 10 of the bar
  // because its ends count as edge.
  EXPECT_NEAR(clump_stroke_width(outline), 9.86, 0.01);

  // A hole costs ink and adds to the edge; one at or below the limit does neither.
  const TRACED frame = traced(30, 30, {{5, 5, 25, 25}, {10, 10, 20, 20}});
  // Edges of 80 outside and 40 around the hole make 120, and the ink is 400 - 100 = 300.
  EXPECT_FLOAT_EQ(clump_compactness(*frame.outlines[0]), 120.0f * 120 / (16 * 300) - 17);
  EXPECT_FLOAT_EQ(clump_compactness_at(*frame.outlines[0], 99), 120.0f * 120 / (16 * 300) - 17);
  // The hole has an area of 100, so this limit drops it. What is left is a full square, 80 * 80 /
  // (16 * 400) - 17 = -16.
  EXPECT_FLOAT_EQ(clump_compactness_at(*frame.outlines[0], 100), -16);

  POLY_STEP empty;
  empty.count = 4;
  // There is an edge but no ink to divide by.
  EXPECT_EQ(clump_compactness(empty), std::numeric_limits<f64>::infinity());
}

// The same by looking at larger and larger squares around every pixel.
i32 plain_inner_distance(const PIXELS& ink, const POLY_STEP& outline) {
  const auto is_free = [&](i32 x, i32 y, i32 reach) {
    for (i32 v = y - reach; v <= y + reach; ++v)
      for (i32 u = x - reach; u <= x + reach; ++u)
        if (!is_ink(ink, u, v)) return false;
    return true;
  };
  i32 most = 0;
  for (i32 y = outline.box.y0; y < outline.box.y1; ++y)
    for (i32 x = outline.box.x0; x < outline.box.x1; ++x)
      while (is_free(x, y, most)) ++most;
  return most;
}

TEST(ShapeMeasures, InnerDistanceIsThatOfTheLargestSquare) {
  std::vector<u16> buffer;
  for (u32 seed = 0; seed < 30; ++seed) {
    const PIXELS bitmap = draw_noise(80, 60, 3 + seed % 9, 70, seed);
    const TRACED page(bitmap);
    for (const POLY_BASE* node : page.root.children) {
      const POLY_STEP& outline = *as_outline(node);
      PIXELS alone = empty_bitmap(80, 60);
      // Only the outer edge is drawn and filled, so holes count as ink and neighbours are left
      // out.
      outline_xor_into_pixels(outline, {0, 0}, alone);
      pixels_parity_fill(alone);
      ASSERT_EQ(outline_max_inner_distance(outline, buffer), plain_inner_distance(alone, outline)) << seed;
    }
  }
  // The plain method would give 550 here; the result stops at 255.
  EXPECT_EQ(outline_max_inner_distance(*traced(1100, 1100, {{0, 0, 1100, 1100}}).outlines[0], buffer), 255);
}

TEST(ShapeMeasures, RowChanges) {
  // 2, 2, 4, 2, 4, 6 crossings: back and forth between two numbers is one change.
  const TRACED page(bitmap_of({"#####", "#####", "#..##", "#####", "##..#", "#.#.#"}));
  std::vector<i32> rows;
  EXPECT_EQ(outline_row_changes(*page.outlines[0], rows), 2);
  EXPECT_EQ(rows, (std::vector<i32>{2, 2, 4, 2, 4, 6}));
}

// A frame with a grid of thin lines, and in each of its cells a square of that size.
TRACED grid_with_squares(i32 cells, i32 pitch, i32 line, i32 square) {
  const i32 size = cells * pitch + line;
  PIXELS bitmap = empty_bitmap(size + 2, size + 2);
  draw(bitmap, {1, 1, size + 1, size + 1});
  for (i32 row = 0; row < cells; ++row)
    for (i32 column = 0; column < cells; ++column) {
      // Each cell is toggled to white first and its square back to ink after that. Inset centres
      // the square: (97 - 20) / 2 = 38.
      const i32 x = 1 + line + column * pitch, y = 1 + line + row * pitch;
      draw(bitmap, {x, y, x + pitch - line, y + pitch - line});
      const i32 inset = (pitch - line - square) / 2;
      draw(bitmap, {x + inset, y + inset, x + inset + square, y + inset + square});
    }
  return TRACED(bitmap);
}

TEST(ShapeMeasures, DrawingsHaveMoreInkThanTheShapesInside) {
  const auto balance = [](const TRACED& page) {
    set_outline_heights(page.root);
    mark_line_graphics(page.root, 300);
    const POLY_STEP& grid = *page.outlines[0];
    // C++ does not fix the order in which the two arguments are evaluated, so the flag must
    // already be right after the call on the root.
    return std::pair(mark_line_graphics(*page.outlines[0], 300), poly_test_flag(grid, POLY_LINE_GRAPHIC));
  };
  // 6 x 6 cells of 97 pixels, lines of 3: the ink is 603 * 603 - 36 * 97 * 97.
  EXPECT_EQ(balance(grid_with_squares(6, 100, 3, 20)), std::pair(24885 - 36 * 400, true));
  EXPECT_EQ(balance(grid_with_squares(6, 100, 3, 30)), std::pair(24885 - 36 * 900, false));
}

TEST(ShapeMeasures, BarsAreNoDrawings) {
  for (const i32 width : {600, 601}) {
    const TRACED page = traced(700, 60, {{5, 5, 5 + width, 50}});
    POLY_STEP& bar = *page.outlines[0];
    EXPECT_LT(mark_line_graphics(bar, 300), 0);
    poly_set_flag(bar, POLY_PART_OF_LINE);
    // As part of a line, the bar counts with its full ink, 27000, up to a width of 600. One pixel
    // more gives 0 and no flag.
    EXPECT_EQ(mark_line_graphics(bar, 300), width == 600 ? 600 * 45 : 0);
    EXPECT_EQ(poly_test_flag(bar, POLY_LINE_GRAPHIC), width == 600);
  }
}

}  // namespace
}  // namespace zenk
