/*
 * Turns histograms of gaps into a mean, a deviation and a count for each kind of gap, and writes
 * them into the font. The order of calls matters: ranges are set first, then the letter gap and
 * digit pitch are estimated, and from these come the ranges of the histograms for word gaps and
 * separate digits, which must be filled before their own estimates are taken. With few samples all
 * of them count; with more, those near a robust centre.
 */
#include "Engine/words/fonts/font_gaps.h"

#include <algorithm>
#include <cmath>

namespace zenk {

namespace {

constexpr i32 ENOUGH = 3;  // samples, to leave any out

// A mean more than 1 away from the median shows a long tail, and the centre moves away from it:
// with median 4 and mean 6 the lower quarter is taken, with median 6 and mean 4 the upper one.
f64 robust_centre(const HISTOGRAM& gaps) {
  const f64 median = gaps.median(), mean = gaps.mean();
  return median < mean - 1 ? gaps.fractile(0.25) : median > mean + 1 ? gaps.fractile(0.75) : median;
}
// Rounds the bounds inwards: centre 10 and reach 2.5 give the samples from 8 to 12.
FONT_MEASURE samples_within(const HISTOGRAM& gaps, f64 centre, f64 reach) {
  const i32 from = static_cast<i32>(std::ceil(centre - reach)), to = static_cast<i32>(std::floor(centre + reach));
  return {.mean = static_cast<f32>(gaps.mean(from, to)),
          .count = gaps.count(from, to),
          .sd = static_cast<f32>(gaps.sd(from, to))};
}
FONT_MEASURE all_samples(const HISTOGRAM& gaps) {
  return {.mean = static_cast<f32>(gaps.mean()), .count = gaps.total_count(), .sd = static_cast<f32>(gaps.sd())};
}
FONT_MEASURE digit_samples(const HISTOGRAM& digits) {
  const f64 centre = digits.median();
  return samples_within(digits, centre, centre * PITCH_TOLERANCE);
}

}  // namespace

void drop_samples(HISTOGRAM& histogram) { histogram.set_min_max(histogram.lo(), histogram.hi()); }

void fontstat_set_gap_ranges(FONTSTAT& font) {
  font.letter_gap_hist.set_min_max(-font.max_width, font.max_inner_gap + font.max_width);
  font.digit_pitch_hist.set_min_max(0, 2 * font.max_width);
}

// Without samples the mean is `gap_unit` / 2.5 with a count of 0. The deviation is at least 0.5,
// so the windows built on it keep some width.
FONT_MEASURE fontstat_letter_gap_robust(const FONTSTAT& font) {
  constexpr f32 UNITS = 2.5f, LEAST_SD = 0.5f;
  const HISTOGRAM& gaps = font.letter_gap_hist;
  const i32 n = gaps.total_count();
  FONT_MEASURE gap{.mean = font.gap_unit / UNITS};
  if (n > 0) gap = n < ENOUGH ? all_samples(gaps) : samples_within(gaps, robust_centre(gaps), font.gap_unit / UNITS);
  gap.sd = std::max(gap.sd, LEAST_SD);
  return gap;
}

FONT_MEASURE fontstat_robust_gap(const FONTSTAT& font, const HISTOGRAM& gaps) {
  constexpr f64 REACH = 0.25;
  constexpr f32 LEAST_SD = 1;
  const i32 n = gaps.total_count();
  FONT_MEASURE gap;
  if (n > 0 && n < ENOUGH) {
    gap = all_samples(gaps);
  } else if (n > 0) {
    const f64 centre = robust_centre(gaps);
    gap = samples_within(gaps, centre, centre * REACH);
  }
  // No samples, or none within reach. This needs `letter_gap`, so `fontstat_gap_windows` has to
  // come first.
  if (gap.count == 0) gap.mean = font.letter_gap + font.gap_unit;
  gap.sd = std::max(gap.sd, LEAST_SD);
  return gap;
}

void fontstat_gap_windows(FONTSTAT& font) {
  const FONT_MEASURE letter = fontstat_letter_gap_robust(font);
  font.letter_gap = letter.mean, font.letter_gap_sd = letter.sd, font.letter_gap_count = letter.count;
  const FONT_MEASURE pitch = digit_samples(font.digit_pitch_hist);
  font.digit_pitch = pitch.mean, font.digit_pitch_count = pitch.count;
  font.word_gap_low = font.letter_gap + font.letter_gap_sd + 0.25f * font.gap_unit;
  // With a letter gap of 4, a deviation of 1 and a unit of 10, low is 4 + 1 + 2.5 = 7.5 and high
  // the larger of 18.5 and 12. The histograms then range from 7 to 19.
  font.word_gap_high = std::max(font.letter_gap + 2 * font.letter_gap_sd + 1.25f * font.gap_unit, 3 * font.letter_gap);
  const i32 low = static_cast<i32>(font.word_gap_low), high = static_cast<i32>(font.word_gap_high + 1);
  font.word_gap_hist.set_min_max(low, high);
  font.word_gap_same_hist.set_min_max(low, high);
  font.digit_gap_hist.set_min_max(0, high);
  // Uses the pitch found above, so a step lies between one pitch and two.
  font.digit_step_hist.set_min_max(static_cast<i32>(font.digit_pitch), static_cast<i32>(2 * font.digit_pitch));
}

void fontstat_digit_gap_stats(FONTSTAT& font) {
  const FONT_MEASURE gap = digit_samples(font.digit_gap_hist), step = digit_samples(font.digit_step_hist);
  font.digit_gap = gap.mean, font.digit_gap_count = gap.count;
  font.digit_step = step.mean, font.digit_step_count = step.count;
}

void fontstat_word_gap_estimate(FONTSTAT& font) {
  const FONT_MEASURE word = fontstat_robust_gap(font, font.word_gap_hist);
  font.word_gap = word.mean, font.word_gap_sd = word.sd, font.word_gap_count = word.count;
}

}  // namespace zenk
