// What a file leaves unsaid of its letters, or says wrongly: where each one ends, and what the codes of old fonts mean.
//
// All of it shows only when the whole page is there.
#pragma once

#include <span>
#include <vector>

#include "host/page/pdf_info.h"

namespace zenk {

inline constexpr u32 UNKNOWN_LETTER = 0xFFFD;  // the code of one that the file does not tell

// How the file sets a letter, beside what `PDF_LETTER` has.
struct LETTER_SOURCE {
  f32 spacing_x = 0, spacing_y = 0;  // the room that is added behind each letter; `next_x` and `next_y` have it already
  i32 font = 0;                      // the same for all letters of one font
  u32 code = 0;                      // in the font
  bool is_drawing = false;           // the font has no names for its letters, only drawings
  bool is_glyph = false;             // the code is the number of a glyph
};

// `sources` has one for each letter.
void mend_letters(std::vector<PDF_LETTER>& letters, std::span<const LETTER_SOURCE> sources);

}  // namespace zenk
