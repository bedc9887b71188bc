#include "host/image/grey_turn.h"

#include <gtest/gtest.h>

#include <cmath>

namespace zenk {
namespace {

// Each pixel on its own, between the four that it lies on.
i32 mixed(PIX* pix, f64 x, f64 y, i32 outside) {
  const i32 left = static_cast<i32>(std::floor(x)), top = static_cast<i32>(std::floor(y));
  if (left < 0 || top < 0 || left >= pixGetWidth(pix) - 1 || top >= pixGetHeight(pix) - 1) return outside;
  const auto grey = [&](i32 at_x, i32 at_y) {
    l_uint32 value = 0;
    pixGetPixel(pix, at_x, at_y, &value);
    return static_cast<f64>(value);
  };
  const f64 upper = std::lerp(grey(left, top), grey(left + 1, top), x - left);
  const f64 lower = std::lerp(grey(left, top + 1), grey(left + 1, top + 1), x - left);
  return static_cast<i32>(std::lround(std::lerp(upper, lower, y - top)));
}

TEST(TurnedGrey, MixesEachPixelOfThoseItLiesOn) {
  constexpr i32 WIDTH = 157, HEIGHT = 90, OUTSIDE = 200, STEP = 10;
  const PixPtr source(pixCreate(WIDTH, HEIGHT, 8));
  // Slopes, so that a sixteenth of a pixel more or less changes little.
  for (i32 y = 0; y < HEIGHT; ++y)
    for (i32 x = 0; x < WIDTH; ++x) pixSetPixel(source.get(), x, y, static_cast<u32>(x % 13 * STEP + y % 7));
  for (const f32 angle : {0.f, 0.004f, -0.02f, 0.12f, -0.7f}) {
    const PixPtr turned = turned_grey(source.get(), angle, OUTSIDE);
    ASSERT_TRUE(turned);
    i32 wrong = 0;
    for (i32 y = 0; y < HEIGHT; ++y)
      for (i32 x = 0; x < WIDTH; ++x) {
        const f64 across = x - WIDTH / 2, down = y - HEIGHT / 2;
        const f64 from_x = across * std::cos(angle) + down * std::sin(angle) + WIDTH / 2;
        const f64 from_y = down * std::cos(angle) - across * std::sin(angle) + HEIGHT / 2;
        l_uint32 value = 0;
        pixGetPixel(turned.get(), x, y, &value);
        wrong += std::abs(static_cast<i32>(value) - mixed(source.get(), from_x, from_y, OUTSIDE)) > 2 * STEP;
      }
    EXPECT_LE(wrong, WIDTH * HEIGHT / 50) << angle;  // along the edges, and where a slope begins anew
  }
}

}  // namespace
}  // namespace zenk
