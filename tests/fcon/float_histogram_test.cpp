/*
 * Checks that a histogram, once it has enough samples to set its range, finds a threshold between
 * two classes, and none where all samples are equal.
 */
#include "Engine/fcon/records/float_histogram.h"

#include <gtest/gtest.h>

#include <vector>

namespace zenk {
namespace {

TEST(FloatHistogram, PartsTwoClasses) {
  std::vector<f32> samples;
  // Every fifth sample is of the upper class: 240 lie from 1.0 to 1.12 and 60 from 1.6 to 1.72.
  for (i32 i = 0; i < 300; ++i) samples.push_back((i % 5 ? 1.0f : 1.6f) + 0.02f * static_cast<f32>(i % 7));
  FLOAT_HISTOGRAM histogram(50);
  EXPECT_FALSE(histogram.fhist_add(std::span(samples).first(20))) << "too few for a range";
  ASSERT_TRUE(histogram.fhist_add(samples));
  const FLOAT_HISTOGRAM::THRESHOLD threshold = histogram.fhist_threshold();
  EXPECT_GE(threshold.value, 1.0f);
  EXPECT_LT(threshold.value, 1.6f);
  EXPECT_GT(threshold.contrast, 2.6f);
  EXPECT_NEAR(histogram.fhist_quantile(0.5f), 1.07f, 0.03f);
  EXPECT_GT(histogram.fhist_quantile(1.5f), 1.55f);
  // Five samples are enough now that the range is set.
  ASSERT_TRUE(histogram.fhist_add(std::span(samples).first(5)));
  EXPECT_NEAR(histogram.fhist_quantile(0.5f), 1.07f, 0.03f);

  FLOAT_HISTOGRAM flat(50);
  ASSERT_TRUE(flat.fhist_add(std::vector<f32>(100, 3.0f)));
  EXPECT_FALSE(flat.fhist_threshold().has_two_classes);
}

}  // namespace
}  // namespace zenk
