// Text sizes: which samples are of one size, and how a list of sizes takes them in.
#include "Engine/blocking/records/text_size.h"

#include <gtest/gtest.h>

namespace zenk {
namespace {

// Heights that scatter by a pixel around their means.
XheightRecord size_of(f64 x, i32 x_count, f64 cap, i32 cap_count) {
  const auto squares = [](f64 mean, i32 count) { return std::abs(count) * (mean * mean + 1); };
  XheightRecord size;
  size.x_mean = x, size.x_count = x_count, size.x_squares = squares(x, x_count);
  size.cap_mean = cap, size.cap_count = cap_count, size.cap_squares = squares(cap, cap_count);
  return size;
}

TEST(TextSize, MeansAreComparedByTheirScatter) {
  EXPECT_TRUE(same_mean_test({20, 50 * 401, 50}, {20.2, 50 * (20.2 * 20.2 + 1), 50}));
  EXPECT_FALSE(same_mean_test({20, 50 * 401, 50}, {21, 50 * 442, 50}));
  EXPECT_TRUE(same_mean_test({20, 401, 1}, {30, 50 * 901, 50}));        // one sample tells nothing
  EXPECT_TRUE(same_mean_test({20, 50 * 400, 50}, {20, 30 * 400, 30}));  // clean print has no scatter
  EXPECT_FALSE(same_mean_test({20, 50 * 400, 50}, {21, 30 * 441, 30}));
}

TEST(TextSize, AListHoldsEachSizeOnce) {
  TEXT_SIZES sizes;
  xheight_list_add(size_of(20, 40, 28, 10), sizes);
  xheight_list_add(size_of(30, 60, 42, 10), sizes);
  xheight_list_add(size_of(20.1, 40, 28, 10), sizes);
  ASSERT_EQ(sizes.size(), 2);
  EXPECT_EQ(nearest_xheight(20, sizes)->x_count, 80);
  EXPECT_EQ(nearest_cap(42, sizes)->x_mean, 30);
  EXPECT_EQ(nearest_xheight(25, sizes), nullptr);
}

TEST(TextSize, CapitalsStayAboveSmallLetters) {
  XheightRecord size = size_of(20, 30, 0, 0);
  xheight_merge(size, size_of(0, 0, 21, 30));
  EXPECT_NEAR(size.cap_mean, 1.19 * 20 + 1 - 1.9, 0.01);
  EXPECT_NEAR(size.x_mean, 20 - 1.9, 0.01);
}

}  // namespace
}  // namespace zenk
