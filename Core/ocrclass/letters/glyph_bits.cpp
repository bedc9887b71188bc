/*
 * Packs a bitmap's pixel rows into 32-bit words and tests on them whether a narrow glyph reaches
 * the sides of its box.
 */
#include "Core/ocrclass/letters/glyph_bits.h"

#include <bit>

#include "host/base/geometry.h"
#include "host/image/image.h"

namespace zenk {
namespace {

constexpr i32 WORD_BITS = 32;

}  // namespace

GLYPH_BITS glyph_bitmap_from_pixels(const PIXELS& bitmap, i32 baseline, i32 x_line, i32 cap_line, i32 descender_line) {
  GLYPH_BITS glyph;
  glyph.descender_line = clamp_i16(descender_line);
  glyph.baseline = clamp_i16(baseline);
  glyph.x_line = clamp_i16(x_line);
  glyph.cap_line = clamp_i16(cap_line);
  glyph.line_flags = baseline != x_line ? 0xff : 0;
  if (bitmap.empty()) return glyph;

  const i32 width = bitmap.x_size(), height = bitmap.y_size();
  const i32 words = (width + WORD_BITS - 1) / WORD_BITS, bytes = (width + 7) / 8;
  glyph.width = clamp_i16(width);
  glyph.height = clamp_i16(height);
  glyph.row_padding = static_cast<i16>(words * WORD_BITS - width);
  glyph.rows.resize(static_cast<std::size_t>(words) * height);
  glyph.size = static_cast<u32>(glyph.rows.size() * sizeof(u32));
  // A width of 35 takes two words with 29 bits of padding, so the last word keeps its top 3 bits.
  // Bits left in the padding would pass for ink at the right side in glyph_touches_sides.
  const u32 last_word_pixels = ~u32{0} << glyph.row_padding;
  u32* row = glyph.rows.data();
  for (i32 y = 0; y < height; ++y, row += words) {
    const u8* pixels = bitmap.image_data(0, y);
    // Byte 5 lands in word 1, shifted by 16, whatever the machine's byte order.
    for (i32 i = 0; i < bytes; ++i) row[i / 4] |= static_cast<u32>(pixels[i]) << (24 - i % 4 * 8);
    row[words - 1] &= last_word_pixels;
  }
  return glyph;
}

bool glyph_touches_sides(const GLYPH_BITS& glyph) {
  if (glyph.width > WORD_BITS || glyph.rows.empty()) return false;
  // A middle row that starts at pixel 0 settles it, and one that starts past pixel 1 denies it. At
  // exactly 1 the right side of the top rows decides.
  const int left_gap = std::countl_zero(glyph.rows[glyph.height / 2]);
  if (left_gap != 1) return left_gap == 0;
  for (i32 y = 0; y < 3 && (y == 0 || glyph.height > 2 * y); ++y)
    if (std::countr_zero(glyph.rows[y]) <= glyph.row_padding) return true;
  return false;
}

}  // namespace zenk
