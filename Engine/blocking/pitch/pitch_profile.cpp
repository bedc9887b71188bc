/*
 * Turns each text line into a column profile, and draws from it a range of likely pitches and the
 * counts that tell dot-matrix print. The profile is state shared through BK_LINE: ink sums the
 * heights of the clumps over a column, edges is positive where clumps begin or end and negative
 * inside gaps, cut holds chop values. estimate_pitch_range builds the profiles and sets min_pitch
 * and max_pitch; count_dot_matrix_gaps reads both, so it has to run later. Chop columns are marked
 * on a finished profile and leave ink and edges alone.
 */
#include "Engine/blocking/pitch/pitch_profile.h"

#include <algorithm>
#include <string_view>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/letter.h"
#include "host/base/statistics.h"
#include "host/text/letter_shapes.h"

namespace zenk {

// --- Profiles ---

namespace {

// 0 stands for a clump without a letter or a reading. Both callers turn it down, so they need no
// null test of their own.
u16 first_code(const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  const CHOICE* reading = letter ? letter->candidates.front() : nullptr;
  return reading ? choice_code(*reading, 0) : 0;
}

// Columns of a gap get minus the mean height of the letters around it.
void mark_gaps(std::vector<BK_LINE::COLUMN_PROFILE>& profile) {
  const std::size_t end = profile.size();
  i32 left = 0;
  for (std::size_t x = 0; x < end;) {
    if (profile[x].ink != 0) {
      if (profile[x].edges >= 1) left = profile[x].edges;
      ++x;
      continue;
    }
    std::size_t next = x + 1;
    while (next < end && profile[next].edges == 0) ++next;
    // With edges of 30 before and 20 after, the gap gets -(20 + 1 + 30) / 2 = -25. Without edges
    // on either side it gets 0, which does not count as a gap.
    const i32 right = next < end ? profile[next].edges : 0, height = -((right + 1 + left) / 2);
    for (; x < end; ++x) {
      const bool is_ink = profile[x].ink != 0;
      // The right edge of a clump lies one column behind its ink. Columns with edges are spared,
      // so it stays positive and the gap begins after it.
      if (profile[x].edges == 0) profile[x].edges = height;
      if (is_ink) break;
    }
    if (x < end && profile[x].edges >= 1) left = profile[x].edges;
    ++x;
  }
}

}  // namespace

void bk_line_column_profile(BK_LINE& line, i32 x_resolution) {
  constexpr i32 SPECK = 100;  // parts of an inch
  constexpr std::u16string_view WIDE_LETTERS = u"MWmw";
  // One column more than the width, since a box may end at line.right and enters its right edge
  // there.
  line.profile.assign(static_cast<std::size_t>(std::max(0, line.right - line.left + 1)), {});
  const auto column = [&line](i32 x) -> BK_LINE::COLUMN_PROFILE& { return line.profile[x - line.left]; };
  for (const CLUMP* clump : line.clumps) {
    const I2BOX& box = clump->box;
    const i32 height = box.height();
    const bool is_speck = std::max(height, box.width()) < x_resolution / SPECK;
    if (clump_test_flags(*clump, CLUMP::ROW_RUN) || box.x0 < line.left || box.x1 > line.right || is_speck) continue;
    column(box.x0).edges += height;
    column(box.x1).edges += height;
    for (i32 x = box.x0; x < box.x1; ++x) column(x).ink += height;
    // These letters get two more edge columns just inside the box: one that stands alone, 30 high,
    // has 30 at x0 and 90 at each inner column. The width test keeps the two apart.
    if (box.width() > 4 && WIDE_LETTERS.find(static_cast<char16_t>(first_code(*clump))) != WIDE_LETTERS.npos)
      column(box.x0 + 1).edges = column(box.x1 - 1).edges = column(box.x0).edges + 2 * height;
  }
  mark_gaps(line.profile);
}

void bk_line_mark_chop_columns(BK_LINE& line) {
  constexpr i32 MARGIN = 1, MAX_CUTS = 1000;
  for (BK_LINE::COLUMN_PROFILE& column : line.profile) column.cut = 0;
  const i32 columns = static_cast<i32>(line.profile.size());
  for (const CLUMP* clump : line.clumps)
    for (const POLY_STEP* outline : clump->outlines)
      for (const CHOP_PT* chop : outline->chops) {
        // A chain of chops is entered at a point without next_chop and followed through the
        // partners, so that its whole width is marked at once.
        if (!chop_pt_test_flag(*chop, CHOP_PT::ACCEPTED) || chop->next_chop) continue;
        i32 left = chop->position.x, right = left, cuts = 0;
        // The limit ends a chain that runs in a circle.
        for (const CHOP_PT* at = chop; at && at->partner && cuts < MAX_CUTS; at = at->partner->next_chop, ++cuts) {
          left = std::min<i32>({left, at->position.x, at->partner->position.x});
          right = std::max<i32>({right, at->position.x, at->partner->position.x});
        }
        for (i32 x = std::max(0, left - line.left - MARGIN); x <= std::min(columns - 1, right - line.left + MARGIN);
             ++x) {
          i16& cut = line.profile[x].cut;
          // At least 1, because 0 means that no chop point is here. Where chains overlap the
          // highest value stays.
          cut = std::max<i16>(cut, static_cast<i16>(std::clamp<i32>(chop->value, 1, 32767)));
        }
      }
}

// --- Range ---

namespace {

// Letters that are narrower or wider than most say nothing about the pitch.
bool is_of_plain_width(u16 code) { return code != 0 && !is_easily_mistaken(code); }

struct WIDTH_SAMPLES {
  HISTOGRAM widths, pairs;  // of letters; from one mark of a row to the next
  i32 clumps = 0;
};

void add_widths(const BK_LINE& line, WIDTH_SAMPLES& samples) {
  constexpr i32 SURE = 2;
  for (const CLUMP* clump : line.clumps) {
    const CLUMP* const next = line.clumps.get_next(clump);
    if (clump_test_flags(*clump, CLUMP::ROW_RUN)) {
      if (next && clump_test_flags(*next, CLUMP::ROW_RUN)) samples.pairs.add(next->box.x0 - clump->box.x0);
      continue;
    }
    ++samples.clumps;
    // A code other than 0 proves that letter and reading exist, so this test must come before the
    // score is read.
    if (const u16 code = first_code(*clump);
        is_of_plain_width(code) && clump->letters.front()->candidates.front()->score <= SURE)
      samples.widths.add(clump->box.width());
  }
}

// Gaps about as wide as a character are spaces of one.
void narrow_by_gaps(BK_REGN& text, const POLY_REGN& region) {
  constexpr f64 MARGIN = 0.18;
  constexpr i32 LEAST_GAPS = 8;
  const i32 least = static_cast<i32>(0.9 * text.min_pitch), most = static_cast<i32>((1 + MARGIN) * text.max_pitch + 1);
  HISTOGRAM gaps;
  gaps.set_min_max(least, most + 1);
  for (const LINE_REC* record : region.lines) {
    i32 length = 0;
    for (const BK_LINE::COLUMN_PROFILE& column : blocking_of(*record).profile) {
      if (column.edges < 0) {
        ++length;
      } else {
        // A gap is entered when a column that is no gap ends it; one that reaches the end of the
        // line is left out.
        if (length >= least && length <= most) gaps.add(length);
        length = 0;
      }
    }
  }
  if (gaps.total_count() <= 0) return;
  const f64 upper = gaps.fractile(0.75), lower = gaps.fractile(0.25);
  const bool are_many = gaps.total_count() >= LEAST_GAPS;
  // Fewer than 8 gaps count only if they are wide: for a range of 18 to 60 the upper quartile must
  // reach 28.8.
  if (!are_many && upper < MARGIN * text.max_pitch + text.min_pitch) return;
  if (1.1 * upper < text.max_pitch) text.max_pitch = std::max(1.1 * upper, 1.36 * text.min_pitch);
  // With letters 30 high, a range of 18 to 60 and quartiles of 37 and 40, the maximum becomes 44.
  // The minimum would be 33.3, but is held to 0.64 * 44 = 28.16, well below the maximum.
  if (are_many && upper - lower <= MARGIN * text.med_size && 0.9 * lower > text.min_pitch)
    text.min_pitch = std::min(0.9 * lower, 0.64 * text.max_pitch);
}

}  // namespace

void estimate_pitch_range(POLY_REGN& region, i32 x_resolution) {
  constexpr f64 LEAST = 0.6, MOST = 2;  // of the letters' height
  constexpr f64 BELOW_WIDTH = 0.9, ABOVE_WIDTH = 1.67, SHARE = 0.2;
  BK_REGN& text = *blocking_of(region);
  text.min_pitch = LEAST * text.med_size;
  text.max_pitch = MOST * text.med_size;
  WIDTH_SAMPLES samples;
  samples.widths.set_min_max(0, 2 * static_cast<i32>(text.max_pitch) + 1);
  samples.pairs.set_min_max(0, 10 * static_cast<i32>(text.max_pitch) + 1);
  for (LINE_REC* line : region.lines) {
    bk_line_column_profile(blocking_of(*line), x_resolution);
    add_widths(blocking_of(*line), samples);
  }
  text.pitch_samples = samples.pairs.total_count();
  // Without pairs the median keeps its old value, so pitch_samples has to be asked first.
  if (text.pitch_samples > 0) text.pitch_median = samples.pairs.median();

  const i32 count = samples.widths.total_count();
  const f64 width = samples.widths.mean();
  // Enough sure letters replace the guess from the height: a mean width of 20 gives 18 to 33.4,
  // and gaps are not asked.
  if (count >= 2 && count > SHARE * samples.clumps) {
    text.min_pitch = BELOW_WIDTH * width;
    text.max_pitch = ABOVE_WIDTH * width;
    return;
  }
  // Between a tenth and a fifth of the clumps, widths merely shift the range. For 18 to 60, a mean
  // of 16 lowers the minimum to 14.4 and the maximum to 48, so the two stay within the same ratio.
  if (count > 0 && 2 * count > SHARE * samples.clumps) {
    if (BELOW_WIDTH * width < text.min_pitch) {
      text.min_pitch = BELOW_WIDTH * width;
      text.max_pitch = std::min(text.max_pitch, MOST * text.min_pitch / LEAST);
    }
    if (ABOVE_WIDTH * width > text.max_pitch) {
      text.max_pitch = ABOVE_WIDTH * width;
      text.min_pitch = std::max(text.min_pitch, LEAST * text.max_pitch / MOST);
    }
  }
  narrow_by_gaps(text, region);
}

// --- Dots ---

namespace {

class GapCounter {
 public:
  GapCounter(const BK_LINE& line, BK_REGN& text) : columns_(line.profile), text_(text) {}

  void count() {
    constexpr i32 LEAST_GAP = 3;  // between characters; dots stand closer
    const i32 pitches = std::max(1, static_cast<i32>(text_.min_pitch + text_.max_pitch));
    const auto end_run = [&](i32& run) {
      // Rounds the run to whole characters of the middle pitch. For 18 and 33, pitches is 51, and
      // a run of 40 gives (25 + 80) / 51 = 2.
      text_.char_count += (pitches / 2 + 2 * run) / pitches;
      run = 0;
    };
    i32 run = 0, x = end_of_gap(0);
    if (size() == 0) return;
    look_at_gap(x);
    // The first column of a run is skipped here and after each gap. With the right edge column
    // included, the run of a lone clump thus equals its box width.
    for (++x; x < size(); ++x) {
      if (!is_gap(x)) {
        ++run;
        continue;
      }
      end_run(run);
      const i32 end = end_of_gap(x);
      // Edge columns are not part of a gap: boxes that end at 10 and begin at 13 are 3 apart, but
      // leave just columns 11 and 12.
      if (end - x >= LEAST_GAP - 1) look_at_gap(end);
      x = end;
    }
    end_run(run);
  }

 private:
  i32 size() const { return static_cast<i32>(columns_.size()); }
  i32 edges(i32 x) const { return columns_[x].edges; }
  bool is_gap(i32 x) const { return edges(x) < 0; }
  i32 end_of_gap(i32 x) const {
    while (x < size() && is_gap(x)) ++x;
    return x;
  }

  // A gap that ends at `start`: does one character follow it, and how many dots does that have?
  void look_at_gap(i32 start) {
    constexpr i32 LEAST_GAP = 3;
    ++text_.sp_gaps;
    const auto is_too_far = [&](i32 x) { return x - start >= text_.max_pitch; };
    i32 end = start;
    while (true) {
      while (end < size() && !is_too_far(end) && !is_gap(end)) ++end;
      // No wide gap within max_pitch means more than one character, so the gap is not viable and
      // its edges are not counted.
      if (is_too_far(end)) return;
      if (end == size()) break;
      const i32 next = end_of_gap(end);
      if (next - end >= LEAST_GAP - 1) break;
      end = next;
    }
    ++text_.viable_gaps;
    // Edges inside the character are counted from both ends, each time less than min_pitch deep,
    // without its outer edges at start and end - 1. In a narrow character the same columns count
    // twice.
    for (i32 x = start + 1; x <= end - 2 && x - start < text_.min_pitch; ++x) text_.dm_gaps += edges(x) >= 1;
    for (i32 x = end - 2; x >= start + 1 && end - x < text_.min_pitch; --x) text_.dm_gaps += edges(x) >= 1;
  }

  const std::vector<BK_LINE::COLUMN_PROFILE>& columns_;
  BK_REGN& text_;
};

}  // namespace

void count_dot_matrix_gaps(POLY_REGN& region) {
  BK_REGN& text = *blocking_of(region);
  // The counts add up over all lines of the region, so they are cleared once, before the first.
  text.char_count = text.sp_gaps = text.viable_gaps = text.dm_gaps = 0;
  for (const LINE_REC* line : region.lines) GapCounter(blocking_of(*line), text).count();
}

}  // namespace zenk
