// Letters as packed bit rows for the statistical classifiers.
#pragma once

#include <vector>

#include "host/base/types.h"

namespace zenk {

class PIXELS;

struct GLYPH_BITS {
  i16 width = 0, height = 0;  // pixels
  i16 row_padding = 0;        // bits behind the last pixel of a row, up to a multiple of 32
  u32 size = 0;               // bytes of all rows
  // Rows from the top of the bitmap.
  i16 descender_line = 0, baseline = 0, x_line = 0, cap_line = 0;
  u8 line_flags = 0;      // 0xff when baseline and x-line differ
  std::vector<u32> rows;  // the leftmost pixel is the highest bit of a row's first word
};

// The levels are rows from the bitmap's top. The bitmap stays as it is.
GLYPH_BITS glyph_bitmap_from_pixels(const PIXELS& bitmap, i32 baseline, i32 x_line, i32 cap_line, i32 descender_line);
// Whether a narrow glyph reaches the sides of its box.
bool glyph_touches_sides(const GLYPH_BITS& glyph);

}  // namespace zenk
