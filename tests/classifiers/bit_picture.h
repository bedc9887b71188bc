// Glyphs written as text.
#pragma once

#include <string>
#include <vector>

#include "Core/ocrclass/letters/glyph_bits.h"

namespace zenk {

// Rows of '#' and ' ', each point `size` pixels wide and high. The lines are rows of the picture.
inline GLYPH_BITS picture(const std::vector<std::string>& rows, i32 size, i32 x_line, i32 baseline) {
  GLYPH_BITS bits;
  const i32 width = static_cast<i32>(rows[0].size()) * size, height = static_cast<i32>(rows.size()) * size;
  const i32 words = (width + 31) / 32;
  bits.width = static_cast<i16>(width), bits.height = static_cast<i16>(height);
  bits.rows.resize(static_cast<std::size_t>(words * height));
  for (i32 y = 0; y < height; ++y)
    for (i32 x = 0; x < width; ++x)
      if (rows[y / size][x / size] == '#') bits.rows[y * words + x / 32] |= u32{1} << (31 - x % 32);
  bits.x_line = static_cast<i16>(x_line * size), bits.baseline = static_cast<i16>(baseline * size);
  bits.cap_line = static_cast<i16>(bits.x_line - (bits.baseline - bits.x_line) * 2 / 5);
  bits.descender_line = bits.baseline;
  bits.line_flags = baseline == x_line ? 0 : 0xff;
  return bits;
}

}  // namespace zenk
