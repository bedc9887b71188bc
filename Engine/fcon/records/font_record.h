// What is known of a font on the page, or of a group of words that are surely in one font.
#pragma once

#include <vector>

#include "Engine/fcon/records/galley.h"
#include "host/base/types.h"

namespace zenk {

struct FCON_FONT {
  enum STYLE : u8 { NO_STYLE = 0, SERIF = 1, SANS = 2 };
  static constexpr i32 PROPORTIONAL = -1;  // of a pitch

  i32 letters = 0;                   // the weight of its values when two are merged
  i32 cap_height = 0, x_height = 0;  // pixels; 0: not measured
  // Letters behind the two. Below 0 for the cap height: it had to be taken from ascenders.
  i32 cap_count = 0, x_count = 0;
  // Twice the distance of letters, PROPORTIONAL, another negative value for a doubtful pitch, 0: not measured.
  i32 pitch = 0, digit_pitch = 0;
  i32 density = 0;      // mean percent of ink in its letters' boxes
  i32 slant = 0;        // 0 unknown, 1 upright, 2 and more slanted
  i32 slant_count = 0;  // letters behind it; below 0: doubtful
  STYLE style = NO_STYLE;
  bool style_is_sure = false;
  i32 style_votes = 0;
  i32 small_caps = 0;  // 1: its words are set in small capitals, -1: they are not

  bool has_size() const { return (cap_height && cap_count) || (x_height && x_count); }
  bool is_italic() const { return slant >= 2; }
};

// The fonts of a page. GALLEY_LETTER::font counts groups until the fonts are built, and fonts from then on; both begin
// with 1, entry 0 stands for none.
struct FCON_PAGE_CTX {
  std::vector<FCON_FONT> groups{1}, fonts{1};

  const FCON_FONT& font(i32 index) const { return fonts[index]; }
};

}  // namespace zenk
