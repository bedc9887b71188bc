// Ink grown and worn by rectangles, against Leptonica's own way.
#include "host/image/ink_bricks.h"

#include <gtest/gtest.h>

#include <random>

namespace zenk {
namespace {

// The seed is fixed, so for one size a higher percentage adds ink to that of a lower one and takes
// none away.
PixPtr noise(i32 width, i32 height, unsigned percent) {
  PixPtr ink = checked(pixCreate(width, height, 1));
  std::mt19937 random(7);
  for (i32 y = 0; y < height; ++y)
    for (i32 x = 0; x < width; ++x)
      if (random() % 100 < percent) pixSetPixel(ink.get(), x, y, 1);
  return ink;
}

// Takes over `expected` and frees it. Leptonica's pixEqual returns 0 when the comparison worked
// and gives the answer in its last argument, so both are checked.
void expect_same(const PixPtr& ink, PIX* expected) {
  const PixPtr owned = checked(expected);
  l_int32 is_same = 0;
  EXPECT_TRUE(pixEqual(ink.get(), owned.get(), &is_same) == 0 && is_same);
}

TEST(InkBricksTest, RectanglesOfAllShapesReachAsFarAsLeptonicas) {
  // Widths of 64 and 203 end on a 32-bit word and within one, and 5 x 3 is smaller than most
  // bricks. Bricks of even size have no middle pixel, so their origin must be Leptonica's.
  for (const tagSIZE image : {tagSIZE{203, 37}, {64, 90}, {5, 3}})
    for (const tagSIZE brick : {tagSIZE{3, 3}, {9, 9}, {4, 1}, {1, 6}, {2, 5}, {33, 1}, {70, 8}, {1, 1}})
      for (const unsigned percent : {4, 60, 97}) {
        SCOPED_TRACE(std::to_string(image.cx) + ": " + std::to_string(brick.cx) + " x " + std::to_string(brick.cy));
        const PixPtr ink = noise(image.cx, image.cy, percent);
        const auto [width, height] = brick;
        expect_same(grow_ink(ink.get(), width, height), pixDilateBrick(nullptr, ink.get(), width, height));
        expect_same(wear_ink(ink.get(), width, height), pixErodeBrick(nullptr, ink.get(), width, height));
        expect_same(open_ink(ink.get(), width, height), pixOpenBrick(nullptr, ink.get(), width, height));
        // The safe variant adds a border while closing, so that ink at the edge of the image is
        // not worn away.
        expect_same(close_ink(ink.get(), width, height), pixCloseSafeBrick(nullptr, ink.get(), width, height));
      }
}

}  // namespace
}  // namespace zenk
