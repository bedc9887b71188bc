// A glyph as hosts hand it to the module, to have it split. The layout is part of the interface.
#pragma once

#include "host/base/types.h"

namespace zenk {

struct GLYPH_RECORD {
  i16 x = 0, y = 0;           // of the glyph's area; these and all values that are called carried are not read
  i16 width = 0, height = 0;  // pixels of the area
  u16 carried[2] = {};
  u8 left_pad = 0, top_pad = 0, right_pad = 0, bottom_pad = 0;  // paper around the area: bits of a row, and rows
  u32 size = 0;                                                 // bytes of all rows
  i16 descender_line = 0, baseline = 0, x_line = 0, cap_line = 0;
  u8 mark_row = 0, mark_length = 0;
  u16 carried_word = 0;
  u8 line_flags = 0;
  u8 segment_flags[3] = {};
  u8 zone_flags = 0;
  u8 mode = 0;
  i8 carried_bytes[3] = {};
  u8 reserved[7] = {};
  const u32* rows = nullptr;  // whole words a row; the highest bit of a word is its leftmost pixel, 1 is ink
};
static_assert(sizeof(GLYPH_RECORD) == 56 && sizeof(void*) == 8);

}  // namespace zenk
