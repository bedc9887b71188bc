/*
 * Measures how the lines of a text region follow each other and stores that in the region's
 * blocking record. Spacing is sampled from pairs of lines one above the other, found either by
 * their fitted straight lines or by their baseline curves; both ways feed one collector, which
 * resets the record's clump count and end lines first and writes the spacing last. Alignment is
 * judged from pairs found by the baseline curves, and a last step folds the statistics of one
 * region into another. The median and least text sizes must be set before, since they bound the
 * samples and decide which lines count.
 */
#include "Engine/blocking/records/region_blocking.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Core/ocrclass/records/text_line.h"
#include "host/base/statistics.h"

namespace zenk {

BK_REGN& make_blocking_record(POLY_REGN& region) {
  if (!region.bk_regn) region.bk_regn = std::make_unique<BK_REGN>();
  return *blocking_of(region);
}

// The record refers to its end lines without owning them, so these references are cleared before
// the line and its BK_LINE are freed. The line must stand in this region's list.
void region_delete_line(POLY_REGN& region, LINE_REC& line) {
  if (BK_REGN* const text = blocking_of(region)) {
    const EXTENDER* const gone = line.bk_line.get();
    if (text->first_line == gone) text->first_line = nullptr;
    if (text->last_line == gone) text->last_line = nullptr;
  }
  region.lines.unlink(&line);
  delete &line;
}

// The line's own size goes first, then the region's, and last a guess from the median size: 20
// gives an x-height of 20, capitals of 27 and descenders of 10.
LETTER_HEIGHTS text_size_of(const BK_LINE& line, const BK_REGN& text) {
  constexpr f64 CAP_TO_X = 1.35, DESCENDER_TO_X = 0.5;
  const XheightRecord* size = line.text_sizes.front();
  if (!size) size = text.text_sizes.front();
  if (size) return {size->x_mean, size->cap_mean, size->desc_mean};
  return {static_cast<f64>(text.med_size), CAP_TO_X * text.med_size, DESCENDER_TO_X * text.med_size};
}

namespace {

constexpr f64 HEIGHT_RATIO = 2.5;  // widest spacing that counts, and that of a single line, in median heights
constexpr int LEAST_FOR_SPREAD = 4;

// Counts both end columns and goes below zero across a gap: 10..50 and 40..90 share 11, while
// 10..50 and 60..90 give -9.
i32 common_width(const BK_LINE& a, const BK_LINE& b) {
  return std::min(a.right, b.right) - std::max(a.left, b.left) + 1;
}

// Distances of lines that stand one above the other, weighted by the width that they share.
class SpacingSamples {
 public:
  explicit SpacingSamples(BK_REGN& text) : text_(text) {
    text.clump_count = 0;
    text.first_line = text.last_line = nullptr;
    samples_.set_min_max(text.med_size, static_cast<i32>(2 * dblmuldbl(text.med_size, HEIGHT_RATIO)));
  }
  // Pairs have to come from the top down, as the first upper line is kept and each new lower line
  // replaces the last one. A pair without common columns still weighs 1.
  void add(BK_LINE& upper, BK_LINE& lower, f64 distance) {
    if (!text_.first_line) text_.first_line = &upper;
    text_.last_line = &lower;
    samples_.add(static_cast<i32>(distance + 0.5), std::max(1, common_width(upper, lower)));
    ++pairs;
  }
  void set_spacing() const {
    text_.spacing_spread = 0;
    text_.spacing = dblmuldbl(text_.med_size, HEIGHT_RATIO);
    if (samples_.total_count() == 0) return;
    // The median may fall where no sample lies. The loop then steps down to a distance that did
    // occur, say from 35 to 30 when the samples are at 30 and 40, but not past the median size.
    text_.spacing = samples_.median();
    while (text_.spacing > text_.med_size && samples_.count(static_cast<i32>(text_.spacing)) == 0) --text_.spacing;
    // The distance between the quartiles. With fewer than four pairs it stays 0, which then says
    // nothing about evenness.
    if (pairs >= LEAST_FOR_SPREAD) text_.spacing_spread = samples_.fractile(0.75) - samples_.fractile(0.25);
  }

  int pairs = 0;

 private:
  BK_REGN& text_;
  HISTOGRAM samples_;
};

// Few clumps in a wide line say little about its height, where other lines have more.
bool has_long_lines(const POLY_REGN& region) {
  HISTOGRAM counts;
  counts.set_min_max(0, 10);
  for (const LINE_REC* line : region.lines) counts.add(blocking_of(*line).clump_count);
  return counts.median() >= 3;
}

}  // namespace

bool bk_regn_line_stats(BK_REGN& text, const POLY_REGN& region) {
  const bool long_lines = has_long_lines(region);
  // A sparse line counts only if it has at most one clump and the region's lines are short as a
  // rule.
  const auto tells_height = [&](const BK_LINE& line) {
    return line.height() >= text.min_size && !(bk_line_is_sparse(line) && (long_lines || line.clump_count > 1));
  };
  // All lines are compared at this one x, so that a common skew does not change their distances.
  const f64 x = text.left_x;
  const auto middle = [x](const BK_LINE& line) { return (line.top_at(x) + line.bottom_at(x)) / 2; };

  SpacingSamples samples(text);
  for (LINE_REC* record : region.lines) {
    BK_LINE& line = blocking_of(*record);
    text.clump_count += line.clumps.size();
    if (!tells_height(line)) continue;
    LINE_REC* next = region.lines.get_next(record);
    for (; next; next = region.lines.get_next(next)) {
      // The next line in the list may stand beside this one, so the search goes on until one
      // shares columns and lies lower. Some overlap is allowed: bands 100..120 and 115..135 pair
      // up, as the middle 110 is above 115 and 125 is below 120.
      const BK_LINE& lower = blocking_of(*next);
      if (line.right >= lower.left && line.left <= lower.right && middle(line) < lower.top_at(x) &&
          middle(lower) > line.bottom_at(x) && tells_height(lower))
        break;
    }
    // Until a pair is found, the widest line without a partner stands in as the first one. A later
    // pair leaves it there.
    if (next)
      samples.add(line, blocking_of(*next), blocking_of(*next).bottom_at(x) - line.bottom_at(x));
    else if (!text.last_line && (!text.first_line || line.width() > text.first_line->width()))
      text.first_line = &line;
  }
  // Without a pair, one line is both first and last. If no line was tall enough both stay null,
  // and the caller gets false.
  if (!text.last_line) text.last_line = text.first_line;
  samples.set_spacing();
  return text.last_line != nullptr;
}

// --- By baselines ---

namespace {

// PAIRS ends the search with a partner, LATER tries the following line, NONE gives up.
enum class NEXT_LINE { PAIRS, LATER, NONE };

// A line, and the size of its text.
struct SIZED_LINE {
  const BK_LINE* line;
  LETTER_HEIGHTS size;
};

// Whether the second line is the next below the first one, or which line is.
NEXT_LINE compare_baselines(const SIZED_LINE& first, const SIZED_LINE& second, f64* distance) {
  constexpr f64 SAME_SIZE = 1.4;
  const BK_LINE &upper = *first.line, &lower = *second.line;
  // The middle of the shared columns, or of the gap between lines that share none.
  const f64 x = (std::max(upper.left, lower.left) + std::min(upper.right, lower.right)) * 0.5;
  const f64 y = base_curve_y_at(upper.owner->base_curve, x), lower_y = base_curve_y_at(lower.owner->base_curve, x);
  const LETTER_HEIGHTS &size = first.size, &lower_size = second.size;
  if (distance) *distance = lower_y - y;
  // The bodies must clear the descenders, and the capitals the baseline. With x-height 20,
  // capitals 27 and descenders 10, a baseline at 100 needs the lower one beyond 130.
  const bool stands_below = lower_y - lower_size.x > y + size.descender && lower_y - lower_size.cap > y;
  // A line beside this one is passed over, unless it has more clumps; then the shorter piece
  // leaves the pairing to it.
  if (!stands_below) return lower.clump_count > upper.clump_count ? NEXT_LINE::NONE : NEXT_LINE::LATER;
  if (approximately_equal_double(size.x, lower_size.x, SAME_SIZE)) return NEXT_LINE::PAIRS;
  // Larger text looks past smaller lines for its own size, but smaller text does not look past a
  // larger line.
  return size.x >= lower_size.x ? NEXT_LINE::LATER : NEXT_LINE::NONE;
}

}  // namespace

void bk_regn_height_stats(BK_REGN& text, const POLY_REGN& region) {
  SpacingSamples samples(text);
  for (LINE_REC* record : region.lines) {
    BK_LINE& line = blocking_of(*record);
    text.clump_count += line.clumps.size();
    // As long as there is no pair, the last line moves on to each line that lies wholly below it.
    // This comes before the test of height, so low lines count here too.
    if (samples.pairs == 0 && (!text.last_line || (!text.first_line && line.top > text.last_line->bottom)))
      text.last_line = &line;
    if (line.mean_height < text.min_size) continue;
    const SIZED_LINE upper{&line, text_size_of(line, text)};
    for (LINE_REC* next = region.lines.get_next(record); next; next = region.lines.get_next(next)) {
      BK_LINE& lower = blocking_of(*next);
      const i32 common = common_width(line, lower);
      // Passes over lines whose gap is wider than either of them: 0..40 and 100..130 are 60 apart
      // and do not pair.
      if (lower.mean_height < text.min_size || (common - 1 < -line.width() && common <= -lower.width())) continue;
      f64 distance = 0;
      const NEXT_LINE answer = compare_baselines(upper, {&lower, text_size_of(lower, text)}, &distance);
      if (answer == NEXT_LINE::PAIRS) samples.add(line, lower, distance);
      if (answer != NEXT_LINE::LATER) break;
    }
  }
  if (samples.pairs == 0 && !region.lines.empty()) text.first_line = &blocking_of(*region.lines.front());
  samples.set_spacing();
}

// --- Alignment ---

namespace {

struct LINE_PAIRS {
  std::vector<std::pair<SIZED_LINE, SIZED_LINE>> pairs;
  i32 rows = 0;     // lines that do not continue the one before them
  i32 skipped = 0;  // lines passed in the search for the next one below
};

LINE_PAIRS pairs_of_lines(std::span<const SIZED_LINE> lines) {
  LINE_PAIRS found;
  const BK_LINE* previous = nullptr;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const BK_LINE& line = *lines[i].line;
    // A line that begins at or behind the end of the one before it continues that row.
    if (!previous || previous->right > line.left) ++found.rows;
    previous = &line;
    for (std::size_t k = i + 1; k < lines.size(); ++k) {
      const NEXT_LINE answer =
          common_width(line, *lines[k].line) > 0 ? compare_baselines(lines[i], lines[k], nullptr) : NEXT_LINE::LATER;
      if (answer == NEXT_LINE::PAIRS) found.pairs.emplace_back(lines[i], lines[k]);
      if (answer != NEXT_LINE::LATER) break;
      // Lines without common columns count here too, so columns side by side drive this number up.
      ++found.skipped;
    }
  }
  return found;
}

POLY_REGN::ALIGNMENT alignment_of(std::span<const SIZED_LINE> lines, const I2BOX& box) {
  const LINE_PAIRS found = pairs_of_lines(lines);
  const i32 ends = 2 * static_cast<i32>(found.pairs.size());
  // At least two pairs are needed, as one pair gives only two ends.
  if (ends <= 2) return POLY_REGN::TOO_FEW_LINES;
  if (found.skipped > 1.8 * found.rows) return POLY_REGN::SIDE_BY_SIDE;

  HISTOGRAM left_indents, right_indents, centres;
  left_indents.set_min_max(0, box.width());
  right_indents.set_min_max(0, box.width());
  centres.set_min_max(0, 2 * box.width());
  // A line is visited once for each pair it is in, so one in the middle of a paragraph usually
  // counts twice.
  const auto for_each_end = [&found](auto visit) {
    for (const auto& [upper, lower] : found.pairs) visit(*upper.line, upper.size), visit(*lower.line, lower.size);
  };
  for_each_end([&](const BK_LINE& line, const LETTER_HEIGHTS&) {
    left_indents.add(line.left - box.x0);
    right_indents.add(box.x1 - line.right);
    centres.add(line.left + line.right - box.x0);
  });
  const i32 left_margin = static_cast<i32>(box.x0 + left_indents.fractile(0.25));
  const i32 right_margin = static_cast<i32>(box.x1 - right_indents.fractile(0.75));
  const i32 centre = static_cast<i32>(box.x0 + centres.median());

  i32 left_hits = 0, right_hits = 0, centre_hits = 0;
  for_each_end([&](const BK_LINE& line, const LETTER_HEIGHTS& size) {
    // For an x-height of 20 an end must lie less than 10 pixels off its margin.
    const f64 tolerance = 0.5 * size.x;
    left_hits += std::abs(line.left - left_margin) < tolerance;
    right_hits += std::abs(right_margin - line.right) < tolerance;
    centre_hits += std::abs(line.left + line.right - centre) < tolerance;
  });
  // Ten pairs give 20 ends, so a margin needs 11 hits and centring 16. Margins go first, because
  // lines of equal length are centred as well.
  const bool is_flush_left = left_hits > 0.5 * ends, is_flush_right = right_hits > 0.5 * ends;
  if (is_flush_left) return is_flush_right ? POLY_REGN::JUSTIFIED : POLY_REGN::FLUSH_LEFT;
  if (is_flush_right) return POLY_REGN::FLUSH_RIGHT;
  return centre_hits > 0.75 * ends ? POLY_REGN::CENTRED : POLY_REGN::RAGGED;
}

}  // namespace

void bk_regn_spacing_stats(const BK_REGN& text, POLY_REGN& region) {
  std::vector<SIZED_LINE> lines;
  for (LINE_REC* record : region.lines)
    if (const BK_LINE& line = blocking_of(*record); line.mean_height >= text.min_size)
      lines.push_back({&line, text_size_of(line, text)});
  region.alignment = alignment_of(lines, region.box);
}

// Each size falls back on the region of its own line, so the lines may come from several regions,
// each of which must have a blocking record.
u32 alignment_of_lines(std::span<const BK_LINE* const> lines, const I2BOX& box) {
  std::vector<SIZED_LINE> sized;
  for (const BK_LINE* line : lines) sized.push_back({line, text_size_of(*line, *blocking_of(*line->owner->region))});
  return alignment_of(sized, box);
}

// --- Merging ---

u32 merge_pitch_class(u32 a, u32 b) {
  // Not simply the larger value: 5 wins over 6.
  for (const u32 strong : {5u, 6u, 4u, 3u, 2u, 1u})
    if (a == strong || b == strong) return strong;
  return 0;
}

// Expects the merged region to follow this one, since its last line is taken over while the first
// line stays.
void bk_regn_merge_stats(BK_REGN& text, BK_REGN& merged) {
  if (text.clump_count < merged.clump_count)
    text.med_size = merged.med_size;
  else if (text.clump_count == merged.clump_count)
    text.med_size = (text.med_size + merged.med_size) / 2;
  // Weighted by clumps: 30 at 0.01 and 10 at 0.03 give 0.015. This and the choice of the median
  // size need the old counts, so they must come before the sums below.
  if (const i32 all = text.clump_count + merged.clump_count; all > 0)
    text.skew = (text.skew * text.clump_count + merged.skew * merged.clump_count) / all;
  text.left_x = std::min(text.left_x, merged.left_x);
  text.min_size = std::min(text.min_size, merged.min_size);
  text.min_pitch = std::min(text.min_pitch, merged.min_pitch);
  text.max_pitch = std::max(text.max_pitch, merged.max_pitch);
  text.last_line = merged.last_line;

  using STATISTICS = REGION_STATISTICS;
  // Plain means, in which a small region weighs as much as a large one.
  for (const auto mean :
       {&STATISTICS::nj_frac, &STATISTICS::spacing, &STATISTICS::clear_gap, &STATISTICS::spread, &STATISTICS::shape,
        &STATISTICS::dot_matrix, &STATISTICS::fixed_pitch, &STATISTICS::mean_bottom_rms, &STATISTICS::fixed_good,
        &STATISTICS::chop_good, &STATISTICS::FP_metric, &STATISTICS::digit_frac})
    text.*mean = (text.*mean + merged.*mean) / 2;
  using READING = STATISTICS::ORIENTATION;
  for (const auto mean : {&READING::spacing, &READING::clear_gap, &READING::spread, &READING::shape})
    text.rotated.*mean = (text.rotated.*mean + merged.rotated.*mean) / 2;
  for (const auto sum :
       {&STATISTICS::non_junk, &STATISTICS::clump_count, &STATISTICS::char_count, &STATISTICS::pitch_samples,
        &STATISTICS::sp_gaps, &STATISTICS::viable_gaps, &STATISTICS::dm_gaps, &STATISTICS::good_blanks})
    text.*sum += merged.*sum;
  text.pitch_class = merge_pitch_class(text.pitch_class, merged.pitch_class);
  text.pitch_kind = merge_pitch_class(text.pitch_kind, merged.pitch_kind);

  for (const auto list : {&BK_REGN::small_clumps, &BK_REGN::large_clumps}) {
    (merged.*list).append_list(text.*list);
    (text.*list).append_list(merged.*list);
  }
  for (const XheightRecord* size : merged.text_sizes) xheight_list_add(*size, text.text_sizes);
  xheight_list_tidy(text.text_sizes);
  bk_regn_set_flag(text, BK_REGN::SUBLINES_DONE, false);
}

}  // namespace zenk
