// What the stages of the bold decision share.
#pragma once

#include "Engine/fcon/records/font_record.h"

namespace zenk {

class CPage;

struct FCON_BOLD_CTX {
  FCON_BOLD_CTX(GALLEY& letters, FCON_PAGE_CTX& fonts) : galley(letters), page(fonts), resolution(letters.resolution) {}

  GALLEY& galley;
  FCON_PAGE_CTX& page;
  const i32 resolution;  // dots per inch
  // Letters of one character and font, as the densities were judged.
  i32 rings = 0, rings_without_split = 0, rings_made_regular = 0, rings_made_bold = 0;
  i32 long_bold_runs = 0;                 // words in them
  i32 regular_marks = 0, bold_marks = 0;  // letters that showed it by their strokes

  // A fraction of an inch in pixels.
  i32 inch_by(i32 divisor) const { return resolution / divisor; }
  i32 inch_by_7_5() const { return resolution * 2 / 15; }
  i32 inch_by_11_5() const { return resolution * 2 / 23; }
  const FCON_FONT& font_of(const GALLEY_LETTER& letter) const { return page.font(letter.font); }
  const FCON_FONT& font_of(const GALLEY_WORD& word) const { return page.font(word.font_group); }
};

}  // namespace zenk
