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
    if (sample.kind != SampleKind::letter || sample.text != u"x") continue;
    EXPECT_NEAR(sample.baseline, sample.height, 2.f);
    EXPECT_NEAR(sample.x_height, sample.height, 2.f);
  }
}

}  // namespace
}  // namespace zenk::drawn
