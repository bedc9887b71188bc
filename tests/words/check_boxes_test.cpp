/*
 * Paints shapes into a small bitmap and asks is_check_box whether the square around them holds a
 * check box. The shapes are given as functions of x and y, so that a frame, a ring or a letter
 * takes one line.
 */
#include "Engine/words/repair/check_boxes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "host/image/image.h"

namespace zenk {
namespace {

constexpr i32 SIDE = 30, AT = 5;

// What is ink by its distance from the left and the upper edge of a square.
template <class INK>
bool is_box(INK is_ink) {
  CImage page;
  EXPECT_TRUE(page.Create(SIDE + 2 * AT, SIDE + 2 * AT, 1));
  for (i32 y = 0; y < SIDE; ++y)
    for (i32 x = 0; x < SIDE; ++x)
      if (is_ink(x, y)) page.row(y + AT)[(x + AT) / 8] |= static_cast<u8>(0x80 >> (x + AT) % 8);
  // The page has one bit per pixel, with the leftmost in the highest bit. The square begins at
  // column 5, which is bit 0x04 of byte 0.
  return is_check_box(page, {AT, AT, AT + SIDE, AT + SIDE});
}

TEST(CheckBoxes, AreFramesWhateverStandsInThem) {
  const auto is_frame = [](i32 x, i32 y) { return std::min({x, y, SIDE - 1 - x, SIDE - 1 - y}) < 3; };
  EXPECT_TRUE(is_box(is_frame));
  EXPECT_TRUE(
      is_box([&](i32 x, i32 y) { return is_frame(x, y) || std::abs(x - y) < 2 || std::abs(x + y - SIDE) < 2; }));
}

TEST(CheckBoxes, AreNoLetters) {
  const auto is_ring = [](i32 x, i32 y) { return std::abs(std::hypot(x - SIDE / 2.0, y - SIDE / 2.0) - 13) < 2; };
  EXPECT_FALSE(is_box(is_ring));
  // The D has a straight left side like a frame, but its right side is round, so it must still be
  // refused.
  EXPECT_FALSE(
      is_box([&](i32 x, i32 y) { return x < 4 || (x < SIDE / 2 ? y < 3 || y >= SIDE - 3 : is_ring(x, y)); }));  // D
  EXPECT_FALSE(is_box([](i32, i32) { return true; }));
}

}  // namespace
}  // namespace zenk
