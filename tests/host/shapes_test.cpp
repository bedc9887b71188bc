// Areas of rectangles, against the same done pixel by pixel.
#include "host/base/shapes.h"

#include <gtest/gtest.h>

#include <bitset>
#include <random>

namespace zenk {
namespace {

constexpr i32 SIDE = 24;
using PIXEL_SET = std::bitset<SIDE * SIDE>;

// Overlapping rectangles set the same bits again, so the set is the area they cover together.
// Right and bottom are exclusive, which makes the bit y * 24 + x unique for each pixel.
PIXEL_SET pixels(std::span<const tagRECT> rects) {
  PIXEL_SET set;
  for (const tagRECT& r : rects)
    for (i32 y = r.top; y < r.bottom; ++y)
      for (i32 x = r.left; x < r.right; ++x) set.set(static_cast<std::size_t>(y * SIDE + x));
  return set;
}
PIXEL_SET pixels(const SSFT_Shape& shape) { return pixels(shape.GetRectArray()); }

class RANDOM_RECTS {
 public:
  std::vector<tagRECT> several() {
    // Zero rectangles are possible, so empty shapes take part in the checks too.
    std::vector<tagRECT> rects(std::uniform_int_distribution<std::size_t>(0, 6)(random_));
    for (tagRECT& rect : rects) rect = one();
    return rects;
  }
  tagRECT one() {
    const i32 x = number(SIDE - 1), y = number(SIDE - 1);
    // The result has at least one pixel and stays inside the square: for x = 23 the right edge can
    // only be 24.
    return {x, y, x + 1 + number(SIDE - 1 - x), y + 1 + number(SIDE - 1 - y)};
  }

 private:
  i32 number(i32 most) { return std::uniform_int_distribution<i32>(0, most)(random_); }
  std::mt19937 random_{7};
};

TEST(ShapesTest, HoldTheSamePixelsAsTheirRectangles) {
  RANDOM_RECTS random;
  for (int i = 0; i < 2000; ++i) {
    const std::vector<tagRECT> first = random.several(), second = random.several();
    const tagRECT rect = random.one();
    const SSFT_Shape a(first), b(second);
    const PIXEL_SET in_a = pixels(first), in_b = pixels(second), in_rect = pixels(std::vector{rect});
    ASSERT_EQ(pixels(a), in_a);

    // The operations change the shape they are called on, so each one gets its own copy of the
    // first.
    SSFT_Shape either = a, both = a, rest = a, one_by_one;
    either.Union(b), both.InterSection(b), rest.Remove(b);
    for (const tagRECT& r : first) one_by_one.Insert(r);
    ASSERT_EQ(pixels(either), in_a | in_b);
    ASSERT_EQ(pixels(both), in_a & in_b);
    ASSERT_EQ(pixels(rest), in_a & ~in_b);
    // The way an area was put together must leave no trace: overlaps and the order of insertion
    // may not change the rectangles it is stored as.
    ASSERT_EQ(one_by_one, a) << "equal areas have equal rectangles";

    ASSERT_EQ(a.IsIntersect(b), (in_a & in_b).any());
    ASSERT_EQ(a.IsIntersect(rect), (in_a & in_rect).any());
    // An empty second shape has no pixel outside the first, so it counts as contained, even in
    // another empty one.
    ASSERT_EQ(a.IsContain(b), (in_b & ~in_a).none());
    ASSERT_EQ(a.IsContain(rect), (in_rect & ~in_a).none());
  }
}

TEST(ShapesTest, AStackThatHoldsTogetherIsAPizzaBox) {
  const struct {
    const char* what;
    std::vector<tagRECT> rects;
    bool is_one;
  } cases[] = {
      {"nothing", {}, false},
      {"one rectangle", {{0, 0, 10, 10}}, true},
      {"lines of different lengths", {{0, 0, 10, 5}, {0, 5, 20, 10}, {4, 10, 8, 15}}, true},
      {"a gap between lines", {{0, 0, 10, 5}, {0, 6, 10, 10}}, false},
      {"lines that touch at a corner", {{0, 0, 10, 5}, {10, 5, 20, 10}}, false},
      {"two legs", {{0, 0, 20, 5}, {0, 5, 5, 10}, {15, 5, 20, 10}}, false},
  };
  // Each line must be a single rectangle that starts where the one above ends and shares some
  // columns with it. Columns 0 to 10 and 10 to 20 share none.
  for (const auto& c : cases) EXPECT_EQ(SSFT_Shape(c.rects).IsPizzaBox(), c.is_one) << c.what;
}

}  // namespace
}  // namespace zenk
