/*
 * Checks the run-length codec for black and white bitmaps in both directions. Fixed streams pin
 * down the coding, and random bitmaps are packed and unpacked again, first as plain rows and then
 * as strips. The last test decodes streams that overrun the bitmap, break off or hold noise.
 * Buffers are zero before each decoding, so ink left from an earlier one cannot make a comparison
 * succeed.
 */
#include "Engine/classifiers/csel/run_length_codec.h"

#include <gtest/gtest.h>

#include <random>

namespace zenk {
namespace {

using Bytes = std::vector<u8>;

// Runs of paper and ink in turn.
Bytes bitmap_of_runs(const std::vector<std::size_t>& runs, std::size_t pixels) {
  Bytes bits((pixels + 7) / 8);
  std::size_t at = 0;
  // Runs with an even index are paper and only move `at`; the others set bits from the high end of
  // each byte. Runs {3, 2} paint pixels 3 and 4, which gives 0x18. The runs must not add up to
  // more than `pixels`, or the writes pass the end of the vector.
  for (std::size_t i = 0; i < runs.size(); at += runs[i++])
    for (std::size_t k = at; i % 2 && k < at + runs[i]; ++k) bits[k / 8] |= static_cast<u8>(0x80 >> k % 8);
  return bits;
}

TEST(RunLengthCodec, WritesTheKnownCodes) {
  const struct {
    std::vector<std::size_t> runs;
    std::size_t pixels;
    Bytes stream;
  } cases[] = {
      {{}, 40, {0x00}},
      {{}, 0, {0x00}},
      {{3, 2}, 40, {0x32, 0x00}},
      {{0, 40}, 40, {0xff, 0xff, 0x00}},
      {{13, 14}, 40, {0xd0, 0x10, 0x00}},
      {{28, 29}, 80, {0x0f, 0xe0, 0x00, 0x00}},
      {{284, 285}, 600, {0xef, 0xff, 0x00, 0x00, 0x00}},
      {{4378, 1}, 5000, {0xff, 0xfd, 0x10, 0x00}},
      {{4379, 1}, 5000, {0xff, 0xfe, 0xff, 0xff, 0x10, 0x00}},
      {{1, 9000}, 9500, {0x1f, 0xff, 0xef, 0xff, 0xee, 0xd5, 0x00}},
  };
  for (const auto& one : cases) {
    const Bytes bits = bitmap_of_runs(one.runs, one.pixels);
    const Bytes stream = rle_pack(bits, one.pixels);
    EXPECT_EQ(stream, one.stream) << one.pixels;
    Bytes back(bits.size());
    EXPECT_EQ(rle_unpack(back, stream, one.pixels), stream.size());
    EXPECT_EQ(back, bits) << one.pixels;
  }
}

TEST(RunLengthCodec, KeepsEveryPixelOfAnyBitmap) {
  std::mt19937 random(1);
  for (int i = 0; i < 300; ++i) {
    constexpr std::size_t STRIDE = 8;
    Bytes bits(STRIP_ROWS * STRIDE);
    for (u8& byte : bits) byte = random() % 3 ? (i % 2 ? 0xff : 0) : static_cast<u8>(random());
    const std::size_t pixels = 8 * bits.size() - (i % 3 ? 0 : random() % 8);
    // Clears the bits behind the last pixel, which decoding leaves at zero; with 3 pixels fewer
    // the mask is 0xf8.
    bits.back() &= static_cast<u8>(0xff << (8 * bits.size() - pixels));
    Bytes back(bits.size());
    EXPECT_TRUE(rle_unpack(back, rle_pack(bits, pixels), pixels));
    ASSERT_EQ(back, bits);
    std::ranges::fill(back, u8{0});
    EXPECT_TRUE(rle_unpack_strips(back, rle_pack_strips(bits, STRIDE), STRIDE));
    ASSERT_EQ(back, bits);
  }
}

TEST(RunLengthCodec, StripsGiveTheStreamOfTheirRows) {
  constexpr std::size_t STRIDE = 8;
  Bytes strips(STRIP_ROWS * STRIDE), rows(strips.size());
  strips[STRIP_BYTES - 1] = 0x01;           // the end of the first strip's first row,
  strips[STRIP_ROWS * STRIP_BYTES] = 0x80;  // and what follows it in the second strip
  rows[3] = 0x01, rows[4] = 0x80;
  // Pixels 31 and 32 are neighbours in the row but lie in different strips, so their run of two
  // must not be split.
  EXPECT_EQ(rle_pack_strips(strips, STRIDE), rle_pack(rows, 8 * rows.size()));
}

TEST(RunLengthCodec, PaintsNothingBehindTheBitmapAndReportsAShortStream) {
  Bytes bits(5);  // 36 pixels are the bitmap's
  const Bytes too_long{0x2f, 0xff, 0xef, 0xff, 0xe5, 0x55, 0x00};
  EXPECT_TRUE(rle_unpack(bits, too_long, 36));
  EXPECT_EQ(bits, (Bytes{0x3f, 0xff, 0xff, 0xff, 0xf0}));
  for (const Bytes& broken : {Bytes{}, Bytes{0x32}, Bytes{0x3e}, Bytes{0x1f, 0xff}, Bytes{0x10}}) {
    std::ranges::fill(bits, u8{0});
    EXPECT_EQ(rle_unpack(bits, broken, 36), std::nullopt);
  }
  std::mt19937 random(2);
  for (int i = 0; i < 2000; ++i) {
    Bytes noise(random() % 12);
    for (u8& byte : noise) byte = static_cast<u8>(random());
    std::ranges::fill(bits, u8{0});
    const auto read = rle_unpack(bits, noise, 36);
    // Noise may decode or not, and no result counts as 0 here. Either way the four bits behind
    // pixel 35 stay clear.
    EXPECT_LE(read.value_or(0), noise.size());
    EXPECT_EQ(bits[4] & 0x0f, 0);
  }
}

}  // namespace
}  // namespace zenk
