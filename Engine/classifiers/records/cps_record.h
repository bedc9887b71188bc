// The letters of a page as their conversion hands them on: to the template cache, and to the recogniser of fonts.
//
// Records stand in reading order. Between letters stand breaks, which have no picture, and marks for where a page
// begins and ends.
#pragma once

#include "host/base/types.h"

namespace zenk {

struct CPS {
  // What `x` holds in a record that is no letter.
  enum MARK : u16 {
    FLUSH = 0x8001,
    PAGE_START = 0x8002,
    PAGE_END = 0x8003,
    ZONE_BREAK = 0x8011,
    END = 0x80fe,  // stands behind the last record
  };
  // Codes of breaks.
  enum BREAK : u16 { LINE_END = 10, BLOCK_END = 12, WIDE_SPACE = 16, WORD_BREAK = 31, SPACE = 32 };

  i16 x = 0;  // left, or a MARK
  u16 y = 0;  // top
  u8 mark_kind = 0;
  u16 width = 0, height = 0;
  i16 x_offset = 0, y_offset = 0;  // from x and y to the letter's place on the page
  u16 code = 0;                    // class code, 15 for a character without one
  i16 template_index = 0;          // letters with the same one look alike; 0: none

  i32 letter = -1;                  // its place among the page's letters
  u16 attributes = 0;               // LETTER_ATTRIBUTE, as the letter was read
  u16 zone = 0;                     // index of the OCR zone
  u16 cell = 0;                     // of a table
  bool ends_continuation = false;   // of a space: what stands behind it belongs to another run of text
  bool starts_unsure_word = false;  // first letter of a word that no dictionary confirms
  bool dot_matrix = false;          // of a page's start

  bool is_mark() const { return static_cast<u16>(x) >= 0x8000 && static_cast<u16>(x) <= 0x80ff; }
  MARK mark() const { return static_cast<MARK>(static_cast<u16>(x)); }
  bool is_break() const {
    return code == LINE_END || code == BLOCK_END || code == WIDE_SPACE || code == WORD_BREAK || code == SPACE;
  }
};

}  // namespace zenk
