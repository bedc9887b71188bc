// From the gaps that a font's words show to its usual gaps: between letters, between words, and of figures.
//
// All of them are robust: the samples near the middle one count, or near the quarter where they lean to one side.
#pragma once

#include "Core/ocrclass/characters/font_statistics.h"
#include "host/base/statistics.h"

namespace zenk {

void drop_samples(HISTOGRAM& histogram);  // and keeps its range

// Before anything is gathered.
void fontstat_set_gap_ranges(FONTSTAT& font);
// After the letters of the page: the gap between letters, the pitch of digits, and what counts as a gap between words.
void fontstat_gap_windows(FONTSTAT& font);
void fontstat_digit_gap_stats(FONTSTAT& font);    // of digits that stand apart
void fontstat_word_gap_estimate(FONTSTAT& font);  // after the words of the page

// The same estimates for part of the samples: mean, deviation and count.
FONT_MEASURE fontstat_letter_gap_robust(const FONTSTAT& font);
FONT_MEASURE fontstat_robust_gap(const FONTSTAT& font, const HISTOGRAM& word_gaps);

// What was found for the whole page.
inline FONT_MEASURE fontstat_gap_stats_a(const FONTSTAT& font) {
  return {.mean = font.word_gap, .count = font.word_gap_count, .sd = font.word_gap_sd};
}
inline FONT_MEASURE fontstat_gap_stats_b(const FONTSTAT& font) {
  return {.mean = font.letter_gap, .count = font.letter_gap_count, .sd = font.letter_gap_sd};
}

inline constexpr f64 PITCH_TOLERANCE = 0.109375;

}  // namespace zenk
