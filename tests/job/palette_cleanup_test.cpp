/*
 * Checks how images of 8 bits a pixel lose colours: near palette entries are merged, a full
 * palette gives up two entries, and blocks where many colours meet are found and turned white. The
 * palette tests put known entries in a row of pixels and compare the colours seen through the
 * palette afterwards, since indices may change while colours must not. Texture blocks are compared
 * on random images with a slow, direct count made in this test.
 */
#include "Orvel/parse/palette_cleanup.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <random>
#include <set>

namespace zenk {
namespace {

using PALETTE = std::array<RGB8, 256>;

CImage palette_image(i32 width, i32 height, const PALETTE& palette) {
  CImage image;
  image.Create(width, height, 8);
  // The palette is copied as raw bytes, so RGB8 has to be exactly three bytes in the order red,
  // green, blue: 256 x 3 = 768.
  std::array<u8, 768> bytes;
  std::memcpy(bytes.data(), palette.data(), bytes.size());
  image.SetPalette(bytes.data());
  return image;
}
RGB8 colour_at(const CImage& image, i32 x, i32 y) {
  const u8* entry = image.GetPaletteAddress() + 3 * image.GetPixel(x, y);
  return {entry[0], entry[1], entry[2]};
}

// Entries 0 and 2 differ by one at most and become the first of them, while {200, 13, 10} is three
// away in green and stays. {3, 9, 8} turns to pure black and {250, 244, 249} to pure white; {20,
// 20, 20} is a pure grey already.
TEST(Palettes, NearColoursBecomeOneAndNearGreysPure) {
  PALETTE palette;
  palette.fill({100, 50, 0});
  const RGB8 colours[] = {{200, 10, 10}, {3, 9, 8}, {201, 10, 9}, {250, 244, 249}, {20, 20, 20}, {200, 13, 10}};
  std::ranges::copy(colours, palette.begin());
  CImage image = palette_image(7, 1, palette);
  for (i32 x = 0; x < 7; ++x) image.row(0)[x] = static_cast<u8>(x);

  const std::unique_ptr<CImage> merged = merge_near_palette_colours(image);
  ASSERT_TRUE(merged);
  const RGB8 expected[] = {{200, 10, 10}, {0, 0, 0},     {200, 10, 10}, {255, 255, 255},
                           {20, 20, 20},  {200, 13, 10}, {100, 50, 0}};
  for (i32 x = 0; x < 7; ++x) EXPECT_EQ(colour_at(*merged, x, 0), expected[x]) << x;
  // The merged palette is packed in order of first use: five different colours come before {100,
  // 50, 0}, so its index is 5.
  EXPECT_EQ(merged->GetPixel(6, 0), 5u);

  EXPECT_FALSE(merge_near_palette_colours(*merged));  // nothing is left to merge
  // A different last entry marks the palette as full, and then nothing is merged although near
  // colours are still there.
  palette[255] = {1, 2, 3};                           // all entries are in use
  EXPECT_FALSE(merge_near_palette_colours(palette_image(7, 1, palette)));
}

TEST(Palettes, FullOnesLoseTheTwoColoursThatMatterLeast) {
  PALETTE palette;
  for (std::size_t i = 0; i < palette.size(); ++i) palette[i] = {static_cast<u8>(i), static_cast<u8>(i * 7), 0};
  // Entry 50 is {50, 350 mod 256, 0} = {50, 94, 0}, and entry 9 is {9, 63, 0}, so each of these
  // two changed entries has a neighbour that differs only slightly in blue.
  palette[200] = {50, 94, 1};  // next to entry 50, as entry 255 is to entry 9
  palette[255] = {9, 63, 2};
  CImage image = palette_image(256, 1, palette);
  for (i32 x = 0; x < 256; ++x) image.row(0)[x] = static_cast<u8>(x);
  free_two_palette_entries(image);
  for (i32 x = 0; x < 256; ++x) {
    // Indices 254 and 255 must be free afterwards. Pixel 254 keeps its colour, so that colour has
    // to move to a lower entry that was given up.
    EXPECT_LT(image.GetPixel(x, 0), 254u);
    EXPECT_EQ(colour_at(image, x, 0), palette[x == 200 ? 50 : x == 255 ? 9 : static_cast<std::size_t>(x)]) << x;
  }
}

// --- Texture ---

// As the method is defined, pixel by pixel.
std::set<std::pair<i32, i32>> texture_of(const CImage& image) {
  // A pixel is flat when its eight neighbours have its value. Pixels on the image's edge lack
  // neighbours and never count as flat.
  const auto is_flat = [&](i32 x, i32 y) {
    if (x < 1 || y < 1 || x > image.width - 2 || y > image.height - 2) return false;
    for (i32 dy = -1; dy <= 1; ++dy)
      for (i32 dx = -1; dx <= 1; ++dx)
        if (image.GetPixel(x + dx, y + dy) != image.GetPixel(x, y)) return false;
    return true;
  };
  // Flat pixels take the value 255 and so drop out of the count together with the pixels that are
  // 255 themselves.
  const auto colour = [&](i32 x, i32 y) { return is_flat(x, y) ? 255u : image.GetPixel(x, y); };
  std::map<std::pair<i32, i32>, int> counts;
  for (i32 y = 1; y < image.height - 1; ++y)
    for (i32 x = 1; x < image.width - 1; ++x) {
      if (colour(x, y) == 255) continue;
      std::set<u32> others;
      for (i32 dy = -1; dy <= 1; ++dy)
        for (i32 dx = -1; dx <= 1; ++dx) others.insert(colour(x + dx, y + dy));
      others.erase(255);
      others.erase(colour(x, y));
      // Blocks are shifted by one pixel across but not down: x = 1 to 8 belong to block column 0,
      // while y = 8 already starts row 1. A pixel counts when at least two other colours lie
      // around it.
      counts[{(x - 1) / 8, y / 8}] += others.size() >= 2;
    }
  std::set<std::pair<i32, i32>> blocks;
  for (const auto& [block, count] : counts)
    if (count >= 3) blocks.insert(block);
  return blocks;
}

TEST(ColourTexture, StandsWhereManyColoursMeet) {
  std::mt19937 random(3);
  int with_texture = 0;
  for (int round = 0; round < 60; ++round) {
    CImage image;
    // Sizes go down to 1 x 1, where no pixel has all its neighbours and no block may be found.
    image.Create(1 + static_cast<i32>(random() % 70), 1 + static_cast<i32>(random() % 40), 8);
    const u32 rare = 2 + random() % 60;  // other colours than the ground
    for (i32 y = 0; y < image.height; ++y)
      for (i32 x = 0; x < image.width; ++x)
        image.row(y)[x] = static_cast<u8>(random() % rare ? 7 : random() % 2 ? 255 : random() % 4);
    CImage map;
    const bool found = find_colour_texture_blocks(image, map);
    std::set<std::pair<i32, i32>> blocks;
    for (i32 y = 0; y < map.height; ++y)
      for (i32 x = 0; x < map.width; ++x)
        if (map.GetPixel(x, y)) blocks.emplace(x, y);
    EXPECT_EQ(blocks, texture_of(image)) << image.width << " x " << image.height;
    EXPECT_EQ(found, !blocks.empty());
    with_texture += found;
  }
  // Both outcomes have to occur among the 60 images, or the comparison would show little.
  EXPECT_GT(with_texture, 10);
  EXPECT_LT(with_texture, 60);
}

TEST(ColourTexture, TurnsWhiteButForTheFrameAndFlatAreas) {
  std::mt19937 random(5);
  CImage image = palette_image(200, 160, {});
  // The frame is 4 pixels wide at the left, 3 at the top, 5 at the right and 2 at the bottom,
  // which gives the inner rectangle {4, 3, 195, 158}. Inside, the left half is noise of five
  // colours and the right half is flat.
  for (i32 y = 0; y < 160; ++y)
    for (i32 x = 0; x < 200; ++x)
      image.row(y)[x] = x < 4 || y < 3 || x >= 195 || y >= 158 ? 1 : x < 100 ? static_cast<u8>(random() % 5) : 2;
  const CImage before = image;
  tagRECT inside;
  ASSERT_TRUE(uniform_border_rect(image, inside));
  EXPECT_EQ(inside, (tagRECT{4, 3, 195, 158}));
  ASSERT_TRUE(whiten_colour_texture(image));
  EXPECT_EQ(image.GetPixel(50, 80), 255u);
  EXPECT_EQ(image.GetPixel(150, 80), 2u);
  // Row 2 is the last of the upper frame, right next to the noise, and must come through
  // unchanged.
  for (i32 x = 0; x < 200; ++x) EXPECT_EQ(image.GetPixel(x, 2), before.GetPixel(x, 2));

  CImage flat = palette_image(200, 160, {});
  EXPECT_FALSE(whiten_colour_texture(flat));
  CImage small = palette_image(99, 160, {});
  EXPECT_FALSE(uniform_border_rect(small, inside));
}

}  // namespace
}  // namespace zenk
