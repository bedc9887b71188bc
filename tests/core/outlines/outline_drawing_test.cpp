#include "Core/ocrclass/outlines/outline_drawing.h"

#include <gtest/gtest.h>

#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// Pixels that differ from the source moved by (dx, dy) and cut to the bitmap; spare bits at the ends of rows must be 0.
i32 wrong_pixels(const PIXELS& bitmap, const PIXELS& source, i32 dx, i32 dy) {
  i32 wrong = 0;
  for (i32 y = 0; y < bitmap.y_size(); ++y)
    for (i32 x = 0; x < bitmap.bytes_per_line() * 8; ++x)
      wrong +=
          (*bitmap.image_data(x, y) << x % 8 & 0x80) != (x < bitmap.x_size() && is_ink(source, x - dx, y - dy)) * 0x80;
  return wrong;
}

TEST(OutlineDrawing, TreesGiveTheirBitmapBack) {
  for (const i32 width : {1, 61, 64, 130, 203}) {
    const PIXELS noise = draw_noise(width, 90, 5, 50, static_cast<u32>(width));
    const TRACED traced(noise);
    for (const I2COORD move : {I2COORD{0, 0}, {-7, 4}, {13, -20}, {90, 60}, {-300, 0}}) {
      PIXELS bitmap = empty_bitmap(width, 90);
      outline_xor_into_pixels(traced.root, -move, bitmap);
      pixels_parity_fill(bitmap);
      EXPECT_EQ(wrong_pixels(bitmap, noise, move.x, move.y), 0) << width << " moved by " << move.x << ", " << move.y;
    }
  }
}

TEST(OutlineDrawing, OutlinesAreToggledOneByOne) {
  const PIXELS noise = draw_noise(203, 150, 6, 40, 3);
  const TRACED traced(noise);
  // The bitmaps end before the page does, and begin further left.
  constexpr i32 WIDTH = 197, HEIGHT = 140, LEFT = 5;
  PIXELS upright = empty_bitmap(WIDTH, HEIGHT), turned = empty_bitmap(WIDTH, HEIGHT), half_turned = noise;
  half_turned.rotate(2);
  const auto toggle_all = [&] {
    for (const POLY_BASE* node : traced.root.children) {
      const POLY_STEP& outline = *as_outline(node);
      outline_fill_into_pixels(outline, outline.box.x0 + LEFT, outline.box.y0, upright);
      outline_fill_into_pixels_turned(outline, 203 - outline.box.x1 + LEFT, 150 - outline.box.y1, turned);
    }
  };
  toggle_all();
  EXPECT_EQ(wrong_pixels(upright, noise, LEFT, 0), 0);
  EXPECT_EQ(wrong_pixels(turned, half_turned, LEFT, 0), 0);
  toggle_all();
  EXPECT_EQ(wrong_pixels(upright, empty_bitmap(WIDTH, HEIGHT), 0, 0), 0);
  EXPECT_EQ(wrong_pixels(turned, empty_bitmap(WIDTH, HEIGHT), 0, 0), 0);
}

// The marks of a single outline, as a distance map reads them.
TEST(OutlineDrawing, MarksStandRightOfVerticalSteps) {
  PIXELS bitmap = empty_bitmap(8, 3);
  toggle_pixel(bitmap, 2, 1);
  toggle_pixel(bitmap, 3, 1);
  const TRACED traced(bitmap);
  PIXELS marks = empty_bitmap(8, 3);
  outline_draw_into_pixels(*traced.outlines.at(0), 5, 2, marks);
  EXPECT_EQ(*marks.image_data(0, 2), 0x05);
}

}  // namespace
}  // namespace zenk
