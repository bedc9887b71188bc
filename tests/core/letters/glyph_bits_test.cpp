/*
 * Checks how one-bit images are packed into glyphs whose rows fill whole 32-bit words, leftmost
 * pixel in the highest bit, and how such a glyph is tested for ink at its sides. The packing is
 * compared bit by bit with random images, the side test runs on small drawn shapes.
 */
#include "Core/ocrclass/letters/glyph_bits.h"

#include <gtest/gtest.h>

#include <random>
#include <string_view>

#include "host/image/image.h"

namespace zenk {
namespace {

TEST(GlyphBits, HoldTheBitmapsPixelsAndNothingElse) {
  std::mt19937 random(1);
  for (const int width : {1, 10, 31, 32, 33, 70}) {
    constexpr int HEIGHT = 5;
    const int stride = (width + 7) / 8;  // tighter than the rows of a glyph
    std::vector<u8> bytes(static_cast<std::size_t>(stride) * HEIGHT);
    for (u8& byte : bytes) byte = static_cast<u8>(random());  // also behind the last pixel
    PIXELS bitmap;
    bitmap.assign(width, HEIGHT, stride, 1, bytes.data(), false, 300, 300);

    const GLYPH_BITS glyph = glyph_bitmap_from_pixels(bitmap, 4, 1, 0, 5);
    const int words = (width + 31) / 32;
    EXPECT_EQ(glyph.row_padding, words * 32 - width);
    EXPECT_EQ(glyph.size, static_cast<u32>(words * 4 * HEIGHT));
    for (int y = 0; y < HEIGHT; ++y)
      for (int x = 0; x < words * 32; ++x) {
        // Bits behind the width must come out as 0 although the source has random ones there. The
        // width is tested first because x runs on to the word's end, past the bytes of the image
        // row.
        const bool ink = x < width && (bytes[y * stride + x / 8] >> (7 - x % 8) & 1);
        ASSERT_EQ(glyph.rows[y * words + x / 32] >> (31 - x % 32) & 1, ink) << width << ": " << x << ", " << y;
      }
  }
}

GLYPH_BITS drawn(std::initializer_list<std::string_view> rows) {
  PIXELS bitmap;
  bitmap.allocate(static_cast<i32>(rows.begin()->size()), static_cast<i32>(rows.size()), 1, 300, 300);
  i32 y = 0;
  for (const std::string_view row : rows) {
    for (std::size_t x = 0; x < row.size(); ++x)
      if (row[x] == '#') *bitmap.image_data(static_cast<i32>(x), y) |= 0x80 >> x % 8;
    ++y;
  }
  return glyph_bitmap_from_pixels(bitmap, 0, 0, 0, 0);
}

TEST(GlyphBits, NarrowGlyphsTouchTheirSides) {
  EXPECT_TRUE(glyph_touches_sides(drawn({" ## ", "### ", " ## "})));   // left, in the middle
  // Neither the full rows around it nor the ink in its last column make up for the middle row
  // starting at column 2.
  EXPECT_FALSE(glyph_touches_sides(drawn({"####", "  ##", "####"})));  // well inside there
  // Here the second row alone reaches a side.
  EXPECT_TRUE(glyph_touches_sides(drawn({" ## ", " ###", " ## ", " ## ", " ## "})));
  EXPECT_FALSE(glyph_touches_sides(drawn({" ## ", " ###"})));  // too low for a second row
  EXPECT_FALSE(glyph_touches_sides(drawn({std::string_view("#################################")})));
  EXPECT_FALSE(glyph_touches_sides({}));
}

}  // namespace
}  // namespace zenk
