/*
 * Checks the drawing of letter samples: that it does not depend on the number of threads, that
 * letters sit properly on their lines, and that damage from worn type and printing changes the ink
 * as intended. The first two tests draw whole sets from a font, while the last uses a ring drawn
 * by hand, whose ink is known in each place.
 */
#include "drawn/letter_samples.h"

#include <gtest/gtest.h>

#include <cstring>

namespace zenk::drawn {
namespace {

TEST(LetterSamples, AreTheSameWithAnyNumberOfThreads) {
  const LetterOrder order{.count = 12'000, .family = "Liberation-Serif", .variety = Variety::worn, .threads = 1};
  LetterOrder shared = order;
  shared.threads = 3;
  const LetterSamples once = draw_letters(order), again = draw_letters(shared);
  ASSERT_EQ(once.size(), again.size());
  for (size_t i = 0; i < once.size(); ++i) {
    const LetterSample a = once[i], b = again[i];
    ASSERT_TRUE(a.text == b.text && a.width == b.width && a.height == b.height && a.baseline == b.baseline);
    ASSERT_EQ(std::memcmp(a.rows, b.rows, static_cast<size_t>(a.stride() * a.height)), 0);
  }
}

TEST(LetterSamples, StandOnTheirLines) {
  const LetterSamples samples = draw_letters({.count = 5000, .family = "Liberation-Serif", .damaged = false});
  for (size_t i = 0; i < samples.size(); ++i) {
    const LetterSample sample = samples[i];
    // An x has no parts above or below, so its box should reach from the baseline to the x-height,
    // give or take two pixels.
    if (sample.kind != SampleKind::letter || sample.text != u"x") continue;
    EXPECT_NEAR(sample.baseline, sample.height, 2.f);
    EXPECT_NEAR(sample.x_height, sample.height, 2.f);
  }
}

// A ring of ink: rows and columns 10 to 30, with an eye from 17 to 23.
GreyStrip ring() {
  constexpr i32 SIDE = 40;
  GreyStrip strip{SIDE, SIDE, std::vector<f32>(SIDE * SIDE)};
  const auto within = [](i32 place, i32 from, i32 to) { return place >= from && place < to; };
  // Ink is 1 and paper 0. The eye is 6 pixels wide between walls of 7.
  for (i32 y = 10; y < 30; ++y)
    for (i32 x = 10; x < 30; ++x) strip.row(y)[x] = !(within(x, 17, 23) && within(y, 17, 23));
  return strip;
}

TEST(LetterSamples, WornTypeIsFilledAndPrintersLeaveDots) {
  constexpr f64 SHARP = 0.3;
  const auto ink = [](const ScanDamage& damage, i32 x, i32 y) {
    const GreyStrip strip = ring();
    return scanned(strip, damage)[static_cast<size_t>(y * strip.width + x)] != 0;
  };
  const ScanDamage clean{.blur = SHARP}, clogged{.clog_reach = 4, .clog = 1, .blur = SHARP},
      dotted{.dot = 8, .dot_size = 0.8, .blur = SHARP};
  EXPECT_FALSE(ink(clean, 20, 20));
  // The middle of the eye is 3 to 4 pixels from ink, within the reach of 4.
  EXPECT_TRUE(ink(clogged, 20, 20));
  // Column 8 is only 2 pixels from the ring, also within reach, yet it lies outside and must stay
  // paper.
  EXPECT_FALSE(ink(clogged, 8, 20)) << "its outline stays";
  // Dots repeat every 8 pixels, so one has its middle at 12 and four meet around 16. Both places
  // checked are solid ink in the ring itself.
  EXPECT_TRUE(ink(dotted, 12, 12)) << "the middle of a dot";
  EXPECT_FALSE(ink(dotted, 15, 15)) << "between four dots";
}

}  // namespace
}  // namespace zenk::drawn
