// Palettes: which colours count as one, and what is left of an image's colours when these are joined.
#include <gtest/gtest.h>

#include <memory>
#include <numeric>
#include <random>
#include <span>

#include "Engine/cpparse/colour_consolidation.h"
#include "Engine/cpparse/palettes/colour_passes.h"
#include "host/base/memory.h"

namespace zenk {
namespace {

TEST(Palettes, Distances) {
  constexpr RGB8 BLACK{0, 0, 0}, WHITE{255, 255, 255};
  // The mean of the two reds is 255 / 2 = 127, which gives the weights 512 + 127 = 639 for red and
  // 767 - 127 = 640 for blue. Green weighs 4, and 65025 is 255 squared.
  EXPECT_EQ(color_distance(BLACK, WHITE), (639 * 65025 >> 8) + (640 * 65025 >> 8) + 4 * 65025);
  // Blue counts three times between a colour and a grey.
  EXPECT_GT(color_distance({100, 100, 180}, {100, 100, 100}), 8 * red_mean_distance({100, 100, 180}, {100, 100, 100}));
  EXPECT_EQ(color_distance_perceptual({60, 10, 0}, {0, 30, 60}), 0);          // both dark
  EXPECT_EQ(color_distance_perceptual({150, 150, 150}, {175, 175, 175}), 0);  // near greys
  EXPECT_GT(color_distance_perceptual({200, 30, 30}, {30, 30, 200}), MOST_DISTANCE);
  EXPECT_TRUE(is_neutral_color({30, 40, 50}, 25));
  EXPECT_TRUE(is_neutral_color({250, 250, 250}, 25));
  EXPECT_FALSE(is_neutral_color({0, 128, 128}, 25));

  EXPECT_EQ(snap_gray_color({8, 8, 8}), BLACK);
  EXPECT_EQ(snap_gray_color({250, 248, 249}), WHITE);
  EXPECT_EQ(snap_gray_color({8, 60, 8}), (RGB8{8, 60, 8}));
  // With the flag set, a dark grey is left as it is.
  EXPECT_EQ(snap_gray_color({12, 12, 12}, true), (RGB8{12, 12, 12}));
}

// Stripes of a few colours, each uneven as a scanner sees it.
CImage striped(std::initializer_list<RGB8> colours) {
  // The fixed seed gives the same picture on every run.
  std::mt19937 random(3);
  CImage image;
  EXPECT_TRUE(image.Create(200, 50 * static_cast<i32>(colours.size()), 24));
  for (i32 y = 0; y < image.height; ++y)
    for (i32 x = 0; x < image.width; ++x) {
      // The image is 50 rows high for each colour, so the index stays inside the list.
      const RGB8 colour = colours.begin()[y / 50];
      const auto uneven = [&random](int value) {
        // The remainder is 0 to 20, so a channel moves by at most 10 either way, and the clamp
        // keeps it from wrapping round in a byte.
        return static_cast<u8>(std::clamp(value + static_cast<int>(random() % 21) - 10, 0, 255));
      };
      u8* pixel = image.row(y) + 3 * x;
      pixel[0] = uneven(colour.r), pixel[1] = uneven(colour.g), pixel[2] = uneven(colour.b);
    }
  return image;
}

TEST(Palettes, AnImageKeepsTheColoursThatDiffer) {
  // The first and last stripes share a colour, so four stripes hold three colours. Mode 1 has to
  // find exactly these; mode 2 may leave up to 8.
  CImage image = striped({{240, 240, 235}, {20, 120, 130}, {200, 30, 40}, {240, 240, 235}});
  PIXELS pixels(image), indexed;
  for (const u32 mode : {1u, 2u}) {
    std::array<u32, 256> palette{};
    u32* counts = nullptr;
    const u32 left = consolidate_image(pixels, mode, indexed, palette.data(), MOST_COLOURS, counts);
    // The counts are allocated by the call and belong to the caller, who has to release them with
    // D_RmFree.
    const std::unique_ptr<u32, void (*)(void*)> owner(counts, D_RmFree);
    EXPECT_GE(left, 3u);
    EXPECT_LE(left, mode == 1 ? 3u : 8u);
    const std::span<u32> pixels_of(counts, left);
    // Joining colours must not lose pixels: four stripes of 50 rows and 200 columns make 40000.
    EXPECT_EQ(std::accumulate(pixels_of.begin(), pixels_of.end(), 0u), 200u * 200);
    // Row 75 is in the second stripe, as 75 / 50 = 1, which is the teal one.
    const RGB8 teal = unpacked_colour(palette[*indexed.image_data(100, 75)]);
    EXPECT_LT(red_mean_distance(teal, {20, 120, 130}), 150);
  }
}

TEST(Palettes, ItemsFollowTheirColours) {
  std::array<u32, 256> palette{};
  palette[3] = 0x102030, palette[9] = 0x112131, palette[40] = 0x2020f0, palette[41] = 0xfefefe;
  // Items 0 and 1 differ by one step in each channel and are joined. The blue stays although it
  // has the smallest count, and the near white becomes full white. Index 4000 is beyond the 256
  // entries, so that item is passed over and keeps its index.
  COLOUR_ITEM items[] = {{{}, 10, 0, 3}, {{}, 30, 0, 9}, {{}, 5, 0, 40}, {{}, 500, 0, 41}, {{}, 9, 0, 4000}};
  EXPECT_EQ(consolidate_palette(items, 5, palette.data(), MOST_COLOURS), 3u);
  EXPECT_EQ(items[0].index, items[1].index);
  EXPECT_EQ(palette[items[2].index], 0x2020f0u);
  EXPECT_EQ(palette[items[3].index], 0xffffffu);
  EXPECT_EQ(items[4].index, 4000u);
}

TEST(Palettes, ClustersAreTheSameEachTime) {
  CImage grey;
  ASSERT_TRUE(grey.Create(256, 40, 8));
  // Two hills of greys with a valley between them.
  for (i32 y = 0; y < grey.height; ++y)
    for (i32 x = 0; x < grey.width; ++x) grey.row(y)[x] = static_cast<u8>((x < 64 ? 40 : 215) + (x * y) % 13);
  PALETTE ramp;
  // Each index stands for the grey of the same value, so distances between entries are distances
  // between greys. The image has only 40 to 52 and 215 to 227.
  for (int i = 0; i < MOST_COLOURS; ++i) ramp[i] = {static_cast<u8>(i), static_cast<u8>(i), static_cast<u8>(i)};
  // The copy has to be taken before the first run, since clustering changes the builder.
  PaletteBuilder first = builder_setup(grey, ramp, DISTANCE::PLAIN), second = first;
  INDEX_MAP map = identity_color_map(), again = map;
  EXPECT_EQ(cluster_colours(first, 0.2f, 0.6f, MOST_COLOURS, map), 2);
  cluster_colours(second, 0.2f, 0.6f, MOST_COLOURS, again);
  EXPECT_EQ(map, again);
  EXPECT_EQ(first.palette, second.palette);

  // Of one colour there is nothing to cluster.
  COLOUR_COUNTS counts{};
  counts[7] = 100;
  PaletteBuilder one = builder_setup_palette(ramp, counts, DISTANCE::PLAIN);
  EXPECT_EQ(cluster_palette_pass(one, 0.5f, MOST_COLOURS, map), 1);
}

TEST(Palettes, TheBorderTakesItsColour) {
  CImage image;
  ASSERT_TRUE(image.Create(300, 200, 8));
  std::fill_n(image.data, image.stride * image.height, u8{5});
  // The other value fills 60 of the 200 rows of the left column, so 5 is still the more frequent
  // one along the border and replaces it.
  for (i32 y = 0; y < 60; ++y) image.row(y)[0] = 9;
  frame_with_border_color(image);
  EXPECT_EQ(image.row(30)[0], 5);
}

}  // namespace
}  // namespace zenk
