/*
 * Checks the removal of grain and of lone pixels on drawn pages of 600 x 400 greys, where dark
 * strokes stand on paper that each test disturbs in its own way. The page is built from a function
 * for the paper, goes through the filter, and is then judged by its extreme greys or pixel by
 * pixel against the undisturbed page. An empty result from the grain filter means that it found
 * nothing to do.
 */
#include "host/scan/grain.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

namespace zenk {
namespace {

constexpr i32 PAPER = 210, INK = 40;

// Lines of strokes, 5 pixels wide, under what `paper` answers for each pixel.
PixPtr page(const std::function<i32(i32 x, i32 y)>& paper, i32 line_height = 50) {
  PixPtr pix(pixCreate(600, 400, 8));
  for (i32 y = 0; y < 400; ++y)
    for (i32 x = 0; x < 600; ++x) {
      const bool is_stroke = y % line_height < 20 && x % 15 < 5;
      pixSetPixel(pix.get(), x, y, static_cast<u32>(std::clamp(is_stroke ? INK : paper(x, y), 0, 255)));
    }
  return pix;
}

// The darkest pixel of the empty rows, and the lightest in the middle of strokes.
std::pair<u32, u32> darkest_paper_and_lightest_ink(PIX* pix) {
  // Both start at the wrong end, so that the first pixel looked at replaces them. The row ranges
  // fit a line height of 50 only and keep clear of the edges of strokes, where a filter may blur.
  l_uint32 paper = 255, ink = 0, value = 0;
  for (i32 y = 0; y < 400; ++y)
    for (i32 x = 0; x < 600; ++x) {
      pixGetPixel(pix, x, y, &value);
      if (y % 50 > 25 && y % 50 < 45) paper = std::min(paper, value);
      if (y % 50 > 3 && y % 50 < 16 && x % 15 == 2) ink = std::max(ink, value);
    }
  return {paper, ink};
}

TEST(Grain, StrongNoiseAndPrintedDotsBecomePaper) {
  std::mt19937 random(7);
  std::normal_distribution<f32> normal;
  const auto noise = [&](f32 greys) {
    return [&random, &normal, greys](i32, i32) { return PAPER + static_cast<i32>(greys * normal(random)); };
  };
  // A quarter of the paper turns to 70, in pairs of pixels on even rows. The 400 keeps x - y from
  // going negative, where % would give negative remainders.
  const auto dots = [](i32 x, i32 y) { return (x + y) % 4 < 2 && (x - y + 400) % 4 < 2 ? 70 : PAPER; };
  for (const auto& source : {page(noise(20)), page(dots)}) {
    const PixPtr even = without_grain(source.get());
    ASSERT_TRUE(even);
    const auto [paper, ink] = darkest_paper_and_lightest_ink(even.get());
    // Halfway between the dots at 70 and the paper at 210, so one dot left standing would fail.
    EXPECT_GT(paper, 140u);
    EXPECT_LT(ink, 100u);
  }
  EXPECT_FALSE(without_grain(page(noise(5)).get()));
}

TEST(Grain, LonePixelsAreTakenOut) {
  const PixPtr clean = page([](i32, i32) { return PAPER; }), peppered(pixCopy(nullptr, clean.get()));
  std::mt19937 random(7);
  for (i32 i = 0; i < 2400; ++i)  // a hundredth of the page
    pixSetPixel(peppered.get(), static_cast<i32>(random() % 600), static_cast<i32>(random() % 400), i % 2 ? 0 : 255);
  EXPECT_FALSE(is_peppered(clean.get()));
  EXPECT_TRUE(is_peppered(peppered.get()));
  const PixPtr mended = without_pepper(peppered.get());
  i32 different = 0;
  for (i32 y = 0; y < 400; ++y)
    for (i32 x = 0; x < 600; ++x) {
      l_uint32 a = 0, b = 0;
      pixGetPixel(clean.get(), x, y, &a), pixGetPixel(mended.get(), x, y, &b);
      different += a != b;
    }
  // At least four fifths of the specks must be gone, and mending must not change the strokes much
  // either.
  EXPECT_LT(different, 2400 / 5);
}

// A strip cut out of a page has ink almost everywhere.
TEST(Grain, TightPrintIsNone) {
  EXPECT_FALSE(without_grain(page([](i32, i32) { return PAPER; }, 21).get()));
}

}  // namespace
}  // namespace zenk
