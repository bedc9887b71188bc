/*
 * Tests how a page of two colours is split by a 1 bit mask: CreateLayer shrinks one side of it,
 * fill_from_neighbours spreads known colours over the rest, and MergeImages adds two images by
 * weight. The fixture paints the page red where the mask has ink, so another colour in a layer
 * shows that the sides have mixed.
 */
#include "host/image/masked_layer.h"

#include <gtest/gtest.h>

#include "host/image/image_ops.h"

namespace zenk {
namespace {

constexpr u32 RED = 0x0000ff, PAPER = 0xe0f0f0, MIDDLE_GREY = 0x808080;

struct MaskedLayer : testing::Test {
  CImage mask, page, layer;
  void SetUp() override {
    ASSERT_TRUE(mask.Create(90, 60, 300, 300, 1) && page.Create(90, 60, 300, 300, 24));
    // The layer is a third of the page's size. The letter's 3 columns fill layer column 10, but
    // its last row, 39, shares a cell with rows 40 and 41, where mixing would show.
    const tagRECT letter{30, 12, 33, 40};
    mask.SetRect(&letter);
    for (i32 y = 0; y < page.height; ++y)
      for (i32 x = 0; x < page.width; ++x) {
        const u32 colour = mask.GetPixel(x, y) ? RED : PAPER;
        for (int c = 0; c < 3; ++c) page.row(y)[3 * x + c] = static_cast<u8>(colour >> 8 * c);
      }
  }
  // The colour that all of the layer has.
  u32 only_colour(MASK_SIDE side) {
    EXPECT_EQ(CreateLayer(mask, page, {30, 20}, side, layer), ERR_OK);
    EXPECT_EQ(layer.x_res, 100);
    const u32 first = layer.GetPixel(0, 0);
    for (i32 y = 0; y < layer.height; ++y)
      for (i32 x = 0; x < layer.width; ++x) EXPECT_EQ(layer.GetPixel(x, y), first) << x << ',' << y;
    return first;
  }
};

TEST_F(MaskedLayer, HoldsNothingOfTheOtherSide) {
  EXPECT_EQ(only_colour(MASK_SIDE::INK), RED);
  EXPECT_EQ(only_colour(MASK_SIDE::PAPER), PAPER);
}

TEST_F(MaskedLayer, IsGreyWithoutAnyPixel) {
  mask.ClearRect(nullptr);
  EXPECT_EQ(only_colour(MASK_SIDE::INK), MIDDLE_GREY);
}

TEST_F(MaskedLayer, NeedsAMaskOfThePagesSize) {
  CImage small;
  ASSERT_TRUE(small.Create(30, 20, 1));
  EXPECT_EQ(CreateLayer(small, page, {30, 20}, MASK_SIDE::INK, layer), ERR_NO_IMAGE);
}

TEST_F(MaskedLayer, ColoursSpreadFromKnownPixels) {
  ASSERT_EQ(fill_from_neighbours(page, mask), ERR_OK);
  for (i32 y = 0; y < page.height; ++y)
    for (i32 x = 0; x < page.width; ++x) ASSERT_EQ(page.GetPixel(x, y), RED) << x << ',' << y;
  mask.ClearRect(nullptr);
  ASSERT_EQ(fill_from_neighbours(page, mask), ERR_OK);
  EXPECT_EQ(page.GetPixel(5, 5), MIDDLE_GREY);
}

TEST_F(MaskedLayer, ImagesMergeByTheirWeights) {
  CImage dark;
  ASSERT_TRUE(dark.Create(90, 60, 24));
  ASSERT_EQ(MergeImages(page, 512, dark, 512), ERR_OK);
  // Weights count in 1024ths and the other image is black, so 0xe0 becomes 0x70 and 0xf0 becomes
  // 0x78. The next call asks for three times that, 336 and 360, and has to stop at 255.
  EXPECT_EQ(page.GetPixel(0, 0), 0x707878u);
  ASSERT_EQ(MergeImages(page, 2048, page, 1024), ERR_OK);  // no channel runs over
  EXPECT_EQ(page.GetPixel(0, 0), 0xffffffu);
}

}  // namespace
}  // namespace zenk
