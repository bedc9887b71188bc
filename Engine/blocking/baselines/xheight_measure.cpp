/*
 * Turns histograms of letter heights, descender depths and gaps into one text size: the means of
 * "x" and capital, the depth of descenders and the usual gap. Readings decide where there are
 * enough of them; otherwise the commonest height is put to a vote between "x" and capital.
 * Descenders are measured after that, since their range follows from the height found. A doubtful
 * result is handed on with negated counts, which code that uses the size has to expect.
 */
#include "Engine/blocking/baselines/xheight_measure.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "Core/ocrclass/records/engine_state.h"
#include "Engine/blocking/baselines/letter_levels.h"

namespace zenk {
namespace {

constexpr f64 BAND = 0.1;              // heights of one kind differ by that share
constexpr f64 WIDEST_CAP_BAND = 0.15;  // capitals and ascenders together
constexpr f64 SMALL_SHARE = 0.25;      // of all heights; what fewer readings say is not enough
constexpr i32 SURE_WEIGHT = 4;         // of a height whose reading is known
constexpr i32 FEW_SAMPLES = 10;
constexpr u32 TALL_SCRIPTS = LANG_GROUP_CYRILLIC;  // whose small letters differ in height

// The limits are shares of the centre, rounded to whole pixels: a centre of 20 with the usual band
// gives 18 and 22.
i32 count_around(const HISTOGRAM& heights, f64 centre, f64 below = BAND, f64 above = BAND) {
  return heights.count(rounded((1 - below) * centre), rounded((1 + above) * centre));
}

// The height between two limits that occurs most often.
std::optional<i32> commonest_between(const HISTOGRAM& heights, f64 from, f64 to) {
  std::optional<i32> best;
  i32 most = 0;
  const i32 first = std::max(heights.lo(), static_cast<i32>(std::ceil(from)));
  const i32 last = std::min(heights.hi(), static_cast<i32>(std::floor(to)));
  for (i32 height = first; height <= last; ++height) {
    const i32 count = heights.count(height);
    // Starting from zero, this passes over heights that do not occur, so an empty range gives no
    // height. Of equally common heights the lowest wins.
    if (count <= most) continue;
    most = count;
    best = height;
  }
  return best;
}
// As cap_height_above where nothing is read yet. Letters like "t" reach half-way to the cap line, and a short line may
// have more of these than of tall ones: what is clearly taller and not much rarer goes before them.
std::optional<i32> tall_height_above(const HISTOGRAM& heights, f64 x) {
  constexpr f64 HIGHEST_T = 1.33, CLEARLY = 1.08, NOT_MUCH_RARER = 0.4, SPREAD = 0.04;
  const std::optional<i32> commonest = cap_height_above(heights, x);
  if (!commonest || *commonest > HIGHEST_T * x) return commonest;
  // With an "x" of 20 and a commonest height of 25, which is below 26.6, the search starts again
  // at 27. If 10 letters lie around 25, at least 4 must lie around the taller height for it to
  // win.
  const std::optional<i32> taller = commonest_between(heights, CLEARLY * *commonest, MOST_CAP_RATIO * x);
  const auto around = [&heights](i32 height) { return count_around(heights, height, SPREAD, SPREAD); };
  return taller && around(*taller) >= NOT_MUCH_RARER * around(*commonest) ? taller : commonest;
}
std::optional<i32> x_height_below(const HISTOGRAM& heights, f64 cap) {
  return cap > 0 ? commonest_between(heights, cap / MOST_CAP_RATIO, cap / LEAST_CAP_RATIO) : std::nullopt;
}

void clear_x(XheightRecord& size) { size.x_count = 0, size.x_mean = size.x_squares = 0; }
void clear_cap(XheightRecord& size) { size.cap_count = 0, size.cap_mean = size.cap_squares = 0; }
// The sign is the mark, and the size of the count stays usable. A count of zero cannot carry it,
// so a size without samples never looks tentative.
void mark_tentative(XheightRecord& size) {
  size.x_count = -size.x_count;
  size.cap_count = -size.cap_count;
}

// The band shrinks as the capital nears the "x", to keep clear of the band around that: 24 over 20
// gives 1.2 - 1.1 = 0.1, while 27 over 20 would give 0.25 and is held at 0.15. `x` must not be
// zero.
f64 cap_band(f64 cap, f64 x) { return std::min(WIDEST_CAP_BAND, cap / x - (1 + BAND)); }
// Where nothing is read, letters like "t" must stay below the band.
f64 unread_cap_band(f64 cap, f64 x) { return std::min(0.08, cap_band(cap, x)); }

// Small capitals: a taller size stands above what was taken for the capitals.
void check_cap_mode(const HEIGHT_HISTOGRAMS& all, XheightRecord& size) {
  const i32 limit = all.heights.count(rounded(size.cap_mean));
  const std::optional<i32> taller = cap_height_above(all.heights, size.cap_mean);
  if (!taller || all.heights.count(*taller) > limit) return;
  // A reading weighs four on top of its place among all heights: 3 read capitals among 5 letters
  // of that height make 12 + 5 = 17, which must exceed the samples of "x". Only the flag is set;
  // the measured heights stay.
  const i32 samples = SURE_WEIGHT * count_around(all.cap_heights, *taller) + count_around(all.heights, *taller);
  if (samples > size.x_count) text_size_set_flag(size, XheightRecord::SC);
}

// The "x" is measured first because the capital is sought in proportion to its mean. Read capitals
// go before unread tall letters, which get the narrower band.
void estimate_from_known_x(const HEIGHT_HISTOGRAMS& all, XheightRecord& size) {
  xheight_measure_band(size, all.x_heights.modian(), &all.x_heights, all.heights, BAND);
  const std::optional<i32> known = cap_height_above(all.cap_heights, size.x_mean);
  const std::optional<i32> cap = known ? known : tall_height_above(all.heights, size.x_mean);
  if (cap)
    cap_measure_band(size, *cap, known ? &all.cap_heights : nullptr, all.heights,
                     known ? cap_band(*cap, size.x_mean) : unread_cap_band(*cap, size.x_mean));
  else
    clear_cap(size);
}

void estimate_from_known_caps(const HEIGHT_HISTOGRAMS& all, XheightRecord& size) {
  cap_measure_band(size, all.cap_heights.modian(), &all.cap_heights, all.heights, BAND);
  if (const std::optional<i32> x = x_height_below(all.x_heights, size.cap_mean))
    xheight_measure_band(size, *x, &all.x_heights, all.heights, BAND);
  else
    clear_x(size);
  // With 20 capitals, fewer than 6 samples of "x" send the search to all heights, read or not.
  // That result goes into a record of its own and replaces the first only if it has more samples.
  if (size.x_count < SMALL_SHARE * size.cap_count + 1) {
    if (const std::optional<i32> x = x_height_below(all.heights, size.cap_mean)) {
      XheightRecord other;
      xheight_measure_band(other, *x, nullptr, all.heights, BAND);
      if (other.x_count > size.x_count) {
        size.x_mean = other.x_mean;
        size.x_squares = other.x_squares;
        size.x_count = other.x_count;
      }
    }
  }
  check_cap_mode(all, size);
}

// Too few readings: is the commonest height that of an "x" or of a capital? What is taller speaks for the one, what is
// lower for the other, and the readings that there are count more.
void estimate_from_heights(const HEIGHT_HISTOGRAMS& all, XheightRecord& size) {
  const i32 main = all.heights.modian();
  const std::optional<i32> taller = tall_height_above(all.heights, main);
  std::optional<i32> lower = x_height_below(all.heights, main);
  const bool tall_script = language_group_mask() & TALL_SCRIPTS;
  // In these scripts a few lower letters do not prove that the commonest height is a capital's:
  // beside 30 letters of the main height, 5 lower ones are dropped, 6 are kept.
  if (lower && tall_script && all.heights.count(*lower) < 0.2 * all.heights.count(main)) lower.reset();

  const i32 lower_all = lower ? count_around(all.heights, *lower) : 0;
  const i32 lower_x = lower ? count_around(all.x_heights, *lower) : 0;
  const i32 taller_all = taller ? count_around(all.heights, *taller, 0.1, 0.15) : 0;
  const i32 taller_cap = taller ? count_around(all.cap_heights, *taller, 0.1, 0.15) : 0;
  const i32 main_all = count_around(all.heights, main);
  const i32 main_x = count_around(all.x_heights, main), main_cap = count_around(all.cap_heights, main);

  // Multiplied out, a reading at the main height counts 20, one at the lower or taller height 4,
  // and each letter there 1. So a single "x" read at the main height, against 12 lower and 3
  // taller unread letters, gives 20 - 12 + 3 = 11, and the main height is an "x".
  const i64 vote =
      ((static_cast<i64>(main_x - main_cap) * SURE_WEIGHT - main_cap - lower_x + main_x + taller_cap) * SURE_WEIGHT) -
      lower_all + taller_all;
  // A tie otherwise goes to the capital. Here the `x_mean` that the record brought along decides,
  // so callers may pass in an expected size, and it must not be cleared before this point.
  const bool as_expected = vote == 0 && tall_script && size.x_mean > 0;
  // Both heights occur often enough to tell them apart.
  const auto both_clear = [](i32 a, i32 b, bool any_reading) {
    const i32 more = any_reading ? 0 : 1;
    // Each must exceed a tenth of the other and a small margin, which is wider without readings:
    // 20 against 4 passes with a reading, as 4 > 3, but fails without one, as 4 > 4 does not hold.
    return a > 0.1 * b + 1 + more && b > 0.1 * a + 1 + more;
  };

  if (vote > 0 || as_expected) {
    const i32 x = vote > 0 ? main : rounded(size.x_mean);
    xheight_measure_band(size, x, &all.x_heights, all.heights, BAND);
    if (taller_all > 0)
      cap_measure_band(size, *taller, &all.x_heights, all.heights, unread_cap_band(*taller, size.x_mean));
    else
      clear_cap(size);
    // Neither height found a sample, so the mean stands in as a single one, with the square that
    // belongs to it. The size then does not count as empty.
    if (size.x_count == 0 && size.cap_count == 0) {
      size.x_count = 1;
      size.x_squares = size.x_mean * size.x_mean;
    }
    const i32 samples = taller_all + main_all;
    // Tentative only if all three hold: the readings hardly favour "x", there are at most 20
    // samples, and the two heights do not stand out clearly from each other. With 14 samples the
    // readings must come to more than 2.4 to settle it.
    if (main_x - SURE_WEIGHT * main_cap + taller_cap <= 0.1 * samples + 1 && samples <= 2 * FEW_SAMPLES &&
        !both_clear(main_all, taller_all, taller_cap + main_x > 0))
      mark_tentative(size);
    return;
  }

  cap_measure_band(size, main, &all.x_heights, all.heights, BAND);
  if (lower_all > 0)
    xheight_measure_band(size, *lower, &all.x_heights, all.heights, BAND);
  else
    clear_x(size);
  const i32 samples = lower_all + main_all;
  // Mirrors the test above, but taller letters speak against a capital and raise the limit: none
  // allows 20 samples, 3 allow 50.
  if (main_cap - SURE_WEIGHT * main_x + lower_x <= 0.1 * samples + 1 && samples <= (taller_all + 2) * FEW_SAMPLES &&
      !both_clear(main_all, lower_all, lower_x + main_cap > 0))
    mark_tentative(size);
  check_cap_mode(all, size);
}

// Accepts depths from a quarter to three quarters of the "x". The fractions for a capital give the
// same range at 27 to 20: an "x" of 20 or a capital of 27 both give 5 to 15. Testing the counts
// against zero lets tentative, negative ones through. Without either height the count and mean
// become zero.
void measure_descenders(const HISTOGRAM& depths, XheightRecord& size) {
  size.desc_count = 0;
  f64 from = 0, to = 0;
  if (size.x_count != 0)
    from = 0.25 * size.x_mean, to = 0.75 * size.x_mean;
  else if (size.cap_count != 0)
    from = size.cap_mean * 5 / 27, to = size.cap_mean * 5 / 9;
  const i32 first = static_cast<i32>(std::ceil(from)), last = static_cast<i32>(std::floor(to));
  if (to > 0) size.desc_count = depths.count(first, last);
  size.desc_mean = size.desc_count ? depths.mean(first, last) : 0;
}

}  // namespace

std::optional<i32> cap_height_above(const HISTOGRAM& heights, f64 x) {
  return x > 0 ? commonest_between(heights, LEAST_CAP_RATIO * x, MOST_CAP_RATIO * x) : std::nullopt;
}

void HEIGHT_HISTOGRAMS::set_range(i32 widest_gap, i32 tallest) {
  gaps.set_min_max(0, widest_gap);
  // One range for all four, because a height found in one histogram is looked up in the others.
  for (HISTOGRAM* histogram : {&cap_heights, &x_heights, &depths, &heights}) histogram->set_min_max(0, tallest);
}

void estimate_text_size(const HEIGHT_HISTOGRAMS& all, XheightRecord& size) {
  // Of 40 heights, more than 11 must have been read as one kind before readings alone decide.
  // Equal numbers go to "x".
  const f32 enough = static_cast<f32>(SMALL_SHARE) * static_cast<f32>(all.heights.total_count()) + 1;
  const i32 x_samples = all.x_heights.total_count(), cap_samples = all.cap_heights.total_count();
  if (static_cast<f32>(x_samples) > enough && x_samples >= cap_samples)
    estimate_from_known_x(all, size);
  else if (static_cast<f32>(cap_samples) > enough && cap_samples > x_samples)
    estimate_from_known_caps(all, size);
  else if (all.heights.total_count() > 0)
    estimate_from_heights(all, size);
  else
    clear_x(size), clear_cap(size);
  measure_descenders(all.depths, size);
}

void measure_text_size(const HEIGHT_HISTOGRAMS& all, XheightRecord& size) {
  estimate_text_size(all, size);
  size.kern_count = all.gaps.total_count();
  // Takes the middle gap, not the average, so that a few wide gaps between words do not pull it
  // up.
  size.kern_mean = size.kern_count ? all.gaps.nth_item((size.kern_count - 1) / 2) : 0;
}

}  // namespace zenk
