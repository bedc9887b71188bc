// The four levels that a letter is read against, from its baseline and the text size of its line or word.
#pragma once

#include "Core/ocrclass/letters/line_piece.h"
#include "Core/ocrclass/records/clump.h"
#include "Engine/blocking/records/text_size.h"
#include "host/base/types.h"

namespace zenk {

inline i32 rounded(f64 value) { return static_cast<i32>(value + 0.5); }

inline f64 height_above_baseline(const LineGapRecord& letter) {
  return letter.box.y1 - letter.residual - letter.box.y0;
}

struct LETTER_LEVELS {
  i32 baseline, x_line, cap_line, descender_line;

  LETTER_LEVELS(f64 base, const XheightRecord& size)
      : baseline(rounded(base)),
        x_line(rounded(base - size.x_mean)),
        cap_line(rounded(base - size.cap_mean)),
        descender_line(rounded(base + size.desc_mean)) {}
};

inline void set_levels(LineGapRecord& letter, const XheightRecord& size) {
  const LETTER_LEVELS levels(letter.box.y1 - letter.residual, size);
  letter.baseline = clamp_i16(levels.baseline);
  letter.x_line = clamp_i16(levels.x_line);
  letter.cap_line = clamp_i16(levels.cap_line);
  letter.descender_line = clamp_i16(levels.descender_line);
}
// True when they changed.
inline bool set_levels(CLUMP& clump, const LETTER_LEVELS& levels) {
  return clump_set_ranges(clump, levels.baseline, levels.x_line, levels.cap_line, levels.descender_line);
}

}  // namespace zenk
