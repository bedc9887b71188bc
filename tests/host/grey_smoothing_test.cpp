/*
 * Compares the two smoothing filters with slow versions written straight from their formulas.
 * Random greys go through both the filter and its formula, and the results must agree in each
 * pixel, up to rounding. Past the border, both formulas repeat the nearest pixel of the edge.
 */
#include "host/image/grey_smoothing.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

namespace zenk {
namespace {

// The filter as it is defined, pixel by pixel.
f64 mixed(const CImage& image, i32 x, i32 y, f64 noise) {
  const auto grey = [&](i32 at_x, i32 at_y) {
    return static_cast<f64>(
        image.GetPixel(std::clamp(at_x, 0, image.width - 1), std::clamp(at_y, 0, image.height - 1)));
  };
  f64 sum = 0, weights = 0;
  for (i32 dy = -1; dy <= 1; ++dy)
    for (i32 dx = -1; dx <= 1; ++dx) {
      const f64 other = grey(x + dx, y + dy), difference = other - grey(x, y);
      // With a noise of 30, a neighbour at the side counts exp(-0.5) = 0.61 if it is equally grey,
      // but exp(-0.5 - 2) = 0.08 if it differs by 60. The pixel itself counts 1, so the sum of
      // weights is never 0.
      const f64 weight = std::exp(-(dx * dx + dy * dy) / 2.0 - difference * difference / (2 * noise * noise));
      sum += weight * other, weights += weight;
    }
  return sum / weights;
}

f64 mean_around(const CImage& image, i32 x, i32 y) {
  i32 sum = 0;
  for (i32 dy = -1; dy <= 1; ++dy)
    for (i32 dx = -1; dx <= 1; ++dx)
      sum += (2 - dx * dx) * (2 - dy * dy) *
             image.GetPixel(std::clamp(x + dx, 0, image.width - 1), std::clamp(y + dy, 0, image.height - 1));
  return sum / 16.0;
}

TEST(SmoothedGrey, MixesEachPixelWithWhatIsLikeIt) {
  constexpr f32 NOISE = 30;
  std::mt19937 random(7);
  // The first three sizes are narrower or lower than the window of 3 x 3, so both opposite edges
  // are repeated at once.
  for (const auto& [width, height] : {std::pair{1, 1}, {1, 9}, {37, 2}, {131, 23}}) {
    CImage source, smooth, blurred;
    source.Create(width, height, 8);
    for (i32 y = 0; y < height; ++y)
      for (i32 x = 0; x < width; ++x) source.row(y)[x] = static_cast<u8>(random());
    ASSERT_TRUE(smooth_grey(source, NOISE, smooth));
    ASSERT_TRUE(blur_grey(source, blurred));
    for (i32 y = 0; y < height; ++y)
      for (i32 x = 0; x < width; ++x) {
        // Rounding to a whole grey costs up to 0.5, and the rest is left for the filter's
        // arithmetic.
        ASSERT_NEAR(smooth.GetPixel(x, y), mixed(source, x, y, NOISE), 0.501) << x << ' ' << y << " of " << width;
        ASSERT_EQ(blurred.GetPixel(x, y), std::lround(mean_around(source, x, y))) << x << ' ' << y << " of " << width;
      }
  }
}

}  // namespace
}  // namespace zenk
