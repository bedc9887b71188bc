/*
 * Checks the turning of a grey image by small and large angles against a slow version that looks
 * up each target pixel on its own. The image is turned with a margin around it, while the slow
 * version reads from a copy that has this margin already painted in. Both must therefore agree on
 * the size and, but for a few pixels, on the greys.
 */
#include "host/scan/grey_turn.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace zenk {
namespace {

// Each pixel on its own, between the four that it lies on.
i32 mixed(const CImage& image, f64 x, f64 y, i32 outside) {
  // Rounded down before the cast, which alone would turn -0.5 into 0 and take a place outside for
  // one inside.
  const i32 left = static_cast<i32>(std::floor(x)), top = static_cast<i32>(std::floor(y));
  // The right and lower neighbours must exist too, so the last column and row already count as
  // outside.
  if (left < 0 || top < 0 || left >= image.width - 1 || top >= image.height - 1) return outside;
  const auto grey = [&](i32 at_x, i32 at_y) { return static_cast<f64>(image.GetPixel(at_x, at_y)); };
  const f64 upper = std::lerp(grey(left, top), grey(left + 1, top), x - left);
  const f64 lower = std::lerp(grey(left, top + 1), grey(left + 1, top + 1), x - left);
  return static_cast<i32>(std::lround(std::lerp(upper, lower, y - top)));
}

TEST(TurnGrey, MixesEachPixelOfThoseItLiesOn) {
  constexpr i32 WIDTH = 157, HEIGHT = 90, OUTSIDE = 200, STEP = 10;
  constexpr tagSIZE MARGIN{7, 3};
  CImage source, framed;
  ASSERT_TRUE(source.Create(WIDTH - 2 * MARGIN.cx, HEIGHT - 2 * MARGIN.cy, 8) && framed.Create(WIDTH, HEIGHT, 8));
  for (i32 y = 0; y < HEIGHT; ++y) std::fill_n(framed.row(y), WIDTH, u8{OUTSIDE});
  // Slopes, so that a sixteenth of a pixel more or less changes little.
  for (i32 y = 0; y < source.height; ++y)
    for (i32 x = 0; x < source.width; ++x) source.row(y)[x] = static_cast<u8>(x % 13 * STEP + y % 7);
  framed.CopyRect(source, nullptr, {MARGIN.cx, MARGIN.cy});
  for (const f32 angle : {0.f, 0.004f, -0.02f, 0.12f, -0.7f}) {
    CImage turned;
    ASSERT_TRUE(turn_grey(source, MARGIN, angle, {}, OUTSIDE, turned));
    ASSERT_EQ(turned.bounds(), framed.bounds());
    i32 wrong = 0;
    for (i32 y = 0; y < HEIGHT; ++y)
      for (i32 x = 0; x < WIDTH; ++x) {
        // The turn is about the pixel (78, 45), as whole numbers are halved here. The two lines
        // below go backwards, from a target pixel to its place in the framed image.
        const f64 across = x - WIDTH / 2, down = y - HEIGHT / 2;
        const f64 from_x = across * std::cos(angle) + down * std::sin(angle) + WIDTH / 2;
        const f64 from_y = down * std::cos(angle) - across * std::sin(angle) + HEIGHT / 2;
        const i32 value = static_cast<i32>(turned.GetPixel(x, y));
        wrong += std::abs(value - mixed(framed, from_x, from_y, OUTSIDE)) > 2 * STEP;
      }
    // A slope falls from 120 to 0 between two columns, so the slightest shift there exceeds the
    // allowed 20 greys. A fiftieth of the page is 282 pixels.
    EXPECT_LE(wrong, WIDTH * HEIGHT / 50) << angle;  // along the edges, and where a slope begins anew
  }
}

}  // namespace
}  // namespace zenk
