// A glyph on its way through a host's own recognition module, as the module shows it to the engine's debug windows.
//
// Everything belongs to the module, and need stay only while the call lasts.
#pragma once

#include "host/base/types.h"

namespace zenk {

// What the module may read the glyph as.
struct VOQ_CANDIDATE {
  u32 code = 0;   // UTF-16; 0 none
  u16 score = 0;  // in thousandths
  u8 font = 0;    // class of its font, 0 to 15
  char mark = ' ';
};

// A connected piece of ink. Components of a line follow each other by their numbers.
struct VOQ_COMPONENT {
  enum FLAG : u32 { WORD_BREAK = 1 };  // stands before it
  i32 left = 0, top = 0, right = 0, bottom = 0;
  i32 mark_x = 0, mark_y = 0;
  u32 next = 0;  // 0 none
  u32 flags = 0;
  VOQ_CANDIDATE candidates[3];
};

struct VOQ_POINT {
  u32 x = 0, y = 0;
  u32 values[4] = {};
};

struct VOQ_GLYPH {
  static constexpr u64 SIZE = 188;

  u64 size = SIZE;                                   // records of other sizes are passed over
  const VOQ_COMPONENT* (*component)(u32) = nullptr;  // by number; null for 0
  const u8* bitmaps[2] = {};                         // 1 bit a pixel, ink is 1, 300 dpi
  const VOQ_POINT* points = nullptr;                 // features
  const u32* marks = nullptr;                        // x and y, each pair `mark_stride` numbers behind the last
  u32 point_count = 0;
  u32 mark_stride = 2, mark_bytes = 0;
  u32 first_component = 0, own_component = 0;
  i32 left = 0, top = 0, right = 0, bottom = 0;  // of the glyph, in the bitmap's columns and the page's rows
  i32 first_row = 0;                             // of the page, in the bitmap
  i32 height = 0, stride = 0;                    // of the bitmap: rows, and bytes of a row

  // Statistics.
  i32 percent = 0, count = 0, line_height = 0, window = 0;
  i32 area = 0, letter_height = 0, base = 0, per_inch = 0, gap = 0, parts = 0;
  i32 n = 0, trace = 0, pass = 0, passes = 0;
  char first_dot[2] = {' ', ' '}, second_dot[2] = {' ', ' '}, found[2] = {' ', ' '};
  u8 duplicates[2] = {};
  VOQ_CANDIDATE candidates[3];
  u8 states[3] = {};
  u8 unused = 0;
};
static_assert(sizeof(VOQ_GLYPH) == 192);

}  // namespace zenk
