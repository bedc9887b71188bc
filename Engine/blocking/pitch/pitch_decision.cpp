/*
 * Decides which regions of a page keep a fixed pitch. Measurements are gathered into each region's
 * BK_REGN, and pitch_class grades them. PagePitch then lets the regions correct each other: those
 * that look proportional are tried with the pitches of fixed ones, and unsure ones follow a vote
 * weighted by characters. The outcome is stored as flags, pitches and the cell cuts by which lines
 * are sliced. Separately, regions can be parted into pieces of one text size; the pieces take
 * lines away from their region, and the merge has to bring them back.
 */
#include "Engine/blocking/pitch/pitch_decision.h"

#include <algorithm>
#include <cmath>

#include "Core/debug/debug_windows.h"
#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/places/box_grid.h"
#include "Engine/blocking/pitch/pitch_evidence.h"
#include "Engine/blocking/pitch/pitch_profile.h"
#include "host/base/log.h"

namespace zenk {

void detect_dot_matrix(TEXT_BLOCKS regions, i32 x_resolution) {
  constexpr i32 LEAST_CHARACTERS = 6;
  constexpr f64 MOST = 0.9, DOT_GAPS = 3.5;
  const auto exceeds = [](i32 count, f64 factor, f64 other) {
    return static_cast<f32>(count) > dblmuldbl(factor, other);
  };
  for (POLY_REGN* region : regions) {
    // These two measurements also serve a later detect_fixed_pitch with `dot_matrix_only`, which
    // does not repeat them.
    estimate_pitch_range(*region, x_resolution);
    count_dot_matrix_gaps(*region);
    const BK_REGN& text = *blocking_of(*region);
    if (text.char_count < LEAST_CHARACTERS) continue;
    // Of 100 characters more than 90 must have such gaps, and more than nine tenths of those gaps
    // must be viable.
    const bool is_spaced =
        exceeds(text.sp_gaps, MOST, text.char_count) && exceeds(text.viable_gaps, MOST, text.sp_gaps);
    if (is_spaced) region_set_flags(*region, POLY_REGN::SPACED);
    // Text that is not spaced needs more than 3.5 dot gaps per character, so over 350 for 100
    // characters. Spaced text skips this test, but must pass the next one like the rest.
    if (!is_spaced && !exceeds(text.dm_gaps, DOT_GAPS, text.char_count)) continue;
    if (exceeds(text.dm_gaps, DOT_GAPS, text.sp_gaps) && exceeds(text.dm_gaps, text.spacing_spread, text.sp_gaps))
      region_set_flags(*region, POLY_REGN::DOT_MATRIX);
  }
}

// --- Fixed pitch ---

u32 pitch_class(const BK_REGN& text) {
  // Classes: 4 is surely proportional, 2 proportional, 3 surely fixed, 1 fixed, 0 undecided. A low
  // metric speaks for a fixed pitch. Several text sizes weaken the answer: 4 becomes 2, 3 becomes
  // 1, and 2 or 1 becomes 0.
  constexpr f64 MOST_CUT = 0.4, SURELY_PROPORTIONAL = 13.5, PROPORTIONAL = 9.5, SURELY_FIXED = 6.5;
  // In long texts chance evens out: what is left are tables of figures, which keep a pitch, and names, which do not.
  constexpr f64 LONG_TEXT = 5, SURELY_FIXED_WHEN_LONG = 5;
  // Text of several sizes has no pitch of its own.
  const bool one_size = text.text_sizes.size() <= 1;
  if (text.chop_good > MOST_CUT || text.FP_metric > SURELY_PROPORTIONAL) return one_size ? 4 : 2;
  if (text.FP_metric >= PROPORTIONAL) return one_size ? 2 : 0;
  // Weak evidence has to be made up for by length. With a metric of 6 and fp_ev of 0.2, 40
  // characters give 8 and suffice, while 20 give 4 and leave the region undecided.
  const bool tells =
      text.fp_ev != 0 && text.FP_metric >= 0 && (text.fp_ev >= 1 || text.char_count * text.fp_ev >= text.FP_metric);
  if (!tells) return 0;
  // A metric of 6 is surely fixed while fp_ev is below 5. From 5 on the limit drops to 5, and the
  // same metric gives class 1.
  if (text.FP_metric < (text.fp_ev < LONG_TEXT ? SURELY_FIXED : SURELY_FIXED_WHEN_LONG)) return one_size ? 3 : 1;
  return one_size ? 1 : 0;
}

namespace {

// Whether the text can say so by itself. A few short words, as in the cells of a table, keep some pitch by chance.
bool is_sure(const BK_REGN& text) {
  constexpr i32 FEW = 30;
  return text.pitch_class == 4 || (text.pitch_class == 3 && text.char_count >= FEW);
}

bool is_fixed_kind(u32 pitch_kind) { return pitch_kind == 1 || pitch_kind == 3 || pitch_kind == 6; }
bool is_fixed(u32 pitch_class) { return pitch_class == 1 || pitch_class == 3; }
// Class 0 is neither fixed nor proportional: such a region casts no vote, and takes its kind from
// those of the others.
bool is_proportional(u32 pitch_class) { return pitch_class == 2 || pitch_class == 4; }

// The first line speaks for the whole region. Without a size record the median size stands in.
i32 text_size_in(const POLY_REGN& region) {
  const BK_REGN& text = *blocking_of(region);
  const XheightRecord* size =
      region.lines.empty() ? text.text_sizes.front() : blocking_of(*region.lines.front()).text_sizes.front();
  return size ? static_cast<i32>(size->x_mean + 0.5) : text.med_size;
}

// Receipts print their total and their head twice as wide, at the height of the other lines: hardly a letter fits into
// one cell then, and none reaches over two. Letters that touch make pieces of all lengths.
bool is_double_width(const BK_LINE& line, f64 pitch) {
  // At a pitch of 20, two thirds of the clumps must be wider than 21 pixels and none wider than
  // 42. Of 6 clumps that takes 4; lines of fewer than 4 clumps do not qualify.
  constexpr f64 WIDER = 1.05, WIDEST = 2.1;  // cells
  constexpr std::ptrdiff_t LEAST = 4;
  const auto is_wider_than = [pitch](f64 cells) {
    return [most = cells * pitch](const CLUMP* clump) { return clump->box.width() > most; };
  };
  const std::ptrdiff_t all = std::ranges::distance(line.clumps);
  return all >= LEAST && 3 * std::ranges::count_if(line.clumps, is_wider_than(WIDER)) >= 2 * all &&
         std::ranges::none_of(line.clumps, is_wider_than(WIDEST));
}

// The two steps depend on their order: the first settles the classes and fills the histograms, the
// second reads them. The histograms are not emptied, so an object serves for one decision.
class PagePitch {
 public:
  explicit PagePitch(std::vector<POLY_REGN*> regions) : regions_(std::move(regions)) {}

  void decide() {
    consolidate_page_pitch();
    assign_pitch_kind();
  }

 private:
  // Regions that seem proportional are tried with the pitches of the others. Then all vote.
  void consolidate_page_pitch() {
    constexpr i32 STRONG = 10;
    // The ranges are fixed before any vote. They still hold after the trials below, because a
    // region can only take over a pitch that another region has.
    i32 widest = 0, largest = 0;
    for (const POLY_REGN* region : regions_) {
      widest = std::max(widest, region->Pitch);
      largest = std::max(largest, text_size_in(*region));
    }
    // Gathered before any region is tried with another pitch, so that a pitch taken over does not
    // count as further support for itself.
    HISTOGRAM fixed;
    fixed.set_min_max(0, widest + 1);
    pitch_votes_.set_min_max(0, widest + 1);
    size_votes_.set_min_max(0, largest + 1);
    fixed_sizes_.set_min_max(0, largest + 1);
    for (POLY_REGN* region : regions_) {
      BK_REGN& text = *blocking_of(*region);
      text.pitch_class = pitch_class(text);
      if (is_fixed(text.pitch_class)) fixed.add(region->Pitch, text.char_count);
    }
    if (fixed.total_count() > 0)
      for (POLY_REGN* region : regions_)
        if (is_proportional(blocking_of(*region)->pitch_class)) try_other_pitches(*region, fixed);
    // Votes wait until the trials are over, since these change classes and pitches. A sure region
    // counts tenfold: 40 characters give 400 votes.
    for (const POLY_REGN* region : regions_) {
      const BK_REGN& text = *blocking_of(*region);
      const i32 votes = text.char_count * (is_sure(text) ? STRONG : 1);
      if (is_fixed(text.pitch_class)) {
        pitch_votes_.add(region->Pitch, votes);
        fixed_sizes_.add(text_size_in(*region), votes);
      }
      if (is_proportional(text.pitch_class)) size_votes_.add(text_size_in(*region), votes);
    }
  }

  static void try_other_pitches(POLY_REGN& region, const HISTOGRAM& pitches) {
    BK_REGN& text = *blocking_of(region);
    const f64 own_pitch = text.fixed_pitch;
    // The metric is measured for the pitch that stands in the records, so both fields are set
    // first and the class is derived afterwards.
    const auto try_pitch = [&](f64 pitch) {
      text.fixed_pitch = pitch;
      region.Pitch = static_cast<i32>(pitch + 0.5);
      fixed_pitch_metric(region);
      text.pitch_class = pitch_class(text);
    };
    for (std::optional<i32> mode = pitches.next_mode({}); mode; mode = pitches.next_mode(mode)) {
      // Skips the pitch that was measured last, which at first is the region's own, and widths of
      // up to 2 pixels, too small for a cell.
      if (*mode == region.Pitch || *mode <= 2) continue;
      try_pitch(*mode);
      // The tried pitch stays in the records when it makes the text fixed, or at least undecided
      // without any chop_good.
      if (is_fixed(text.pitch_class) || (text.pitch_class == 0 && text.chop_good == 0)) return;
    }
    // No pitch did. The region's own has to be measured again, for the metric and class are still
    // those of the last trial.
    try_pitch(own_pitch);
  }

  void assign_pitch_kind() const {
    const bool is_mostly_fixed = pitch_votes_.total_count() > size_votes_.total_count();
    for (POLY_REGN* region : regions_) {
      BK_REGN& text = *blocking_of(*region);
      const i32 size = text_size_in(*region), pitch = region->Pitch;
      // Sure regions keep their class as kind. The others end as 1 or 2 below, so that no region
      // stays undecided.
      text.pitch_kind = text.pitch_class;
      // The printed labels of a form are smaller than what a machine has filled in.
      // Nor does a footnote take over the pitch of some typed lines in the text.
      const bool is_print = is_proportional(text.pitch_class) &&
                            (!is_mostly_fixed || fixed_sizes_.count(size - size / 6, size + size / 6) == 0);
      // Compares proportional text of about this size with fixed text of about this pitch; a tie
      // leaves the region proportional. For size 20 and pitch 24 these are the votes near 20 and
      // those near 24. Being outvoted does not help a region that counts as print: at size 24 that
      // is one without fixed text between 20 and 28, even on a mostly fixed page.
      const bool is_outvoted = size_votes_.count(size - 1, size + 1) < pitch_votes_.count(pitch - 1, pitch + 1);
      if (!is_sure(text)) text.pitch_kind = is_outvoted && !is_print ? 1 : 2;
      mark(*region, text, size);
    }
  }

  static void mark(POLY_REGN& region, const BK_REGN& text, i32 size) {
    constexpr f64 SAME_SIZE = 1.15;
    const bool fixed = is_fixed_kind(text.pitch_kind);
    region_set_flags(region, POLY_REGN::FIXED_PITCH, fixed);
    debug_window_printf(fpdetect_window, &region.box,
                        "(%d,%d)->(%d,%d): %s, kind %u, pitch %.2f of %.1f to %.1f, metric %.3f, blanks %.2f good\n",
                        region.box.x0, region.box.y0, region.box.x1, region.box.y1, fixed ? "fixed" : "proportional",
                        text.pitch_kind, text.fixed_pitch, text.min_pitch, text.max_pitch, text.FP_metric,
                        text.blank_good);
    for (LINE_REC* record : region.lines) {
      BK_LINE& line = blocking_of(*record);
      line_set_flags(*record, LINE_REC::FIXED_PITCH, fixed);
      // Cuts of an earlier decision must go even when the line is now proportional, since slicing
      // goes by whatever cuts it finds.
      line.cell_cuts.clear();
      if (!fixed) continue;
      const i32 cells = is_double_width(line, text.fixed_pitch) ? 2 : 1;
      // The line's pitch is a multiple of the rounded one, but the cuts use the exact one, lest
      // the error add up along the line. For a double-width line at 12.4 the pitch is 24 and the
      // cells are 24.8 wide.
      record->pitch = cells * region.Pitch;
      // A line whose own size differs too much from the region's keeps its flag and pitch, but
      // gets no cuts, and so is not sliced.
      const XheightRecord* const own = line.text_sizes.front();
      if (!own || approximately_equal_double(own->x_mean, size, SAME_SIZE))
        make_cell_cuts(line, cells * text.fixed_pitch);
    }
  }

  const std::vector<POLY_REGN*> regions_;
  HISTOGRAM pitch_votes_, fixed_sizes_;  // of fixed text, by pitch and by text size
  HISTOGRAM size_votes_;                 // of proportional text, by text size
};

}  // namespace

void detect_fixed_pitch(TEXT_BLOCKS regions, i32 x_resolution, bool dot_matrix_only) {
  constexpr f64 LEAST_MIN = 2, LEAST_MAX = 4;  // pixels
  constexpr i32 FEW_LETTERS = 5, ENOUGH_BLANKS = 10;
  constexpr f64 MOSTLY_GOOD = 0.5;
  std::vector<POLY_REGN*> measured;
  for (POLY_REGN* region : regions) {
    // Regions that are passed over here take no part in the vote either, and keep the flags they
    // have.
    if (region->lines.empty() || (dot_matrix_only && !region_test_flags(*region, POLY_REGN::DOT_MATRIX))) continue;
    BK_REGN& text = *blocking_of(*region);
    // For dot matrix alone, the range and the gaps must have been measured before, as
    // detect_dot_matrix does.
    if (!dot_matrix_only) {
      estimate_pitch_range(*region, x_resolution);
      count_dot_matrix_gaps(*region);
    }
    text.min_pitch = std::max(text.min_pitch, LEAST_MIN);
    text.max_pitch = std::max(text.max_pitch, LEAST_MAX);
    measure_pitch_gaps(*region);
    // Too few clumps are left to judge by. These values make pitch_class answer 0, which leaves
    // the region to the vote of the page.
    if (text.pitch_samples + FEW_LETTERS >= text.clump_count) {
      text.chop_good = text.chop_good2 = text.fp_ev = 0;
      text.FP_metric = -1;
    } else {
      fixed_pitch_metric(*region);
      const BLANK_COUNT blanks = count_good_blanks(*region);
      // Kept in percent. With 6 good blanks of 10 the share is 0.6, and the metric below is
      // multiplied by 0.7: 9 becomes 6.3, which passes from undecided or weakly fixed to surely
      // fixed if the evidence suffices.
      text.good_blanks = blanks.all > 0 ? blanks.good * 100 / blanks.all : 0;
      text.blank_good = text.good_blanks / 100.0;
      // Broken letters and joined ones miss the middles of their cells. The gaps between words stay whole cells wide,
      // which those of proportional type never are.
      if (blanks.all >= ENOUGH_BLANKS && text.blank_good > MOSTLY_GOOD) text.FP_metric *= 1 - text.blank_good / 2;
    }
    text.digit_frac = digit_fraction(*region);
    // Pitch is fixed_pitch rounded to whole pixels; the histograms count by it, so it has to be
    // set before the page decides.
    region->Pitch = static_cast<i32>(text.fixed_pitch + 0.5);
    if (!dot_matrix_only) text.reference_verdict = reference_pitch_verdict(*region, text.reference_pitch);
    measured.push_back(region);
  }
  // The decision has to wait until the last region is measured, because each may be judged by the
  // votes of the others.
  PagePitch(std::move(measured)).decide();
}

// --- Pages that are known ---

i32 reference_pitch_verdict(const POLY_REGN& region, i32& pitch) {
  constexpr u16 FIXED_PITCH = 0x400;  // XY_BOX property
  pitch = 0;
  i32 fixed = 0, proportional = 0;
  STAT_1D pitches;
  for (const XY_BOX* box : reference_grid().overlapping(region.box)) {
    // The grid is asked by the region's bounding box, so the middle of each box is tested against
    // the region's real shape.
    const I2COORD middle{clamp_i16((box->left + box->right + 1) / 2), clamp_i16((box->top + box->bottom + 1) / 2)};
    if (!vect_point_inside(region, middle)) continue;
    ++(box->properties & FIXED_PITCH ? fixed : proportional);
    if (box->properties & FIXED_PITCH && box->gap > 0) pitches.add(box->gap);
  }
  pitch = static_cast<i32>(pitches.mean() + 0.5);
  // The sign tells the kind and the size tells how many boxes agree: 3 fixed ones give 3, 5
  // proportional ones give -5. None at all, or some of both, give no verdict, though `pitch` is
  // set even then.
  if ((fixed > 0) == (proportional > 0)) return NO_VERDICT;
  return fixed > 0 ? fixed : -proportional;
}

void count_pitch_stats(TEXT_BLOCKS regions) {
  i32 known = 0, right = 0;
  for (const POLY_REGN* region : regions) {
    const BK_REGN* const text = blocking_of(*region);
    if (!text || text->reference_verdict == NO_VERDICT) continue;
    ++known;
    // Adds 1 when the decision and the verdict agree, be it on fixed or on proportional.
    right += is_fixed_kind(text->pitch_kind) == (text->reference_verdict > 0);
  }
  if (known > 0) ZENK_LOG(LOG_BLOCKING, 6, "fixed pitch: %d of %d known regions are right", right, known);
}

// --- Pieces of one text size ---

namespace {

bool have_one_size(const XheightRecord& a, const XheightRecord& b) {
  constexpr f64 SHARE = 0.0625, LEAST = 2, CAP_FACTOR = 1.5, KERN_FACTOR = 1.5;
  constexpr i32 FEW_SAMPLES = 10;
  // The tolerance comes from `b`, and is a sixteenth of its size but at least 2 pixels: at 40 it
  // is 2.5, and capitals may differ by 3.75. Kerning is compared only when both records have more
  // than 10 samples.
  const f64 tolerance = std::max(SHARE * b.x_mean, LEAST);
  if (std::abs(a.x_mean - b.x_mean) > tolerance || std::abs(a.cap_mean - b.cap_mean) > CAP_FACTOR * tolerance)
    return false;
  return std::min(a.kern_count, b.kern_count) <= FEW_SAMPLES || std::abs(a.kern_mean - b.kern_mean) < LEAST ||
         approximately_equal_double(a.kern_mean, b.kern_mean, KERN_FACTOR);
}

// A piece starts with the statistics of the whole region, so both counts must be taken again once
// the lines are shared out.
void count_characters(POLY_REGN& region) {
  BK_REGN& text = *blocking_of(region);
  text.char_count = text.clump_count = 0;
  for (const LINE_REC* line : region.lines) {
    text.char_count += blocking_of(*line).baseboxes.size();
    text.clump_count += blocking_of(*line).clumps.size();
  }
}

}  // namespace

void split_regions_by_pitch(TEXT_BLOCKS regions, PITCH_SUBSETS& subsets, bool by_size) {
  for (POLY_REGN* region : regions) {
    const BK_REGN* const text = blocking_of(*region);
    if (!text) continue;
    const std::size_t first = subsets.regions.size();
    subsets.regions.push_back(region);
    // The last line that had a size. Lines are compared with their neighbour, not with the first:
    // sizes of 30, 32 and 34 stay together when the rest agrees. A line without a size joins the
    // current piece.
    const XheightRecord* before = nullptr;
    for (LINE_REC *line = region->lines.front(), *next = nullptr; line; line = next) {
      // Fetched first, because the line may move to another list below.
      next = region->lines.get_next(line);
      const XheightRecord* const size = blocking_of(*line).text_sizes.front();
      if (by_size && before && size && !have_one_size(*size, *before)) {
        auto piece = std::make_unique<POLY_REGN>();
        region_copy(*piece, *region);
        piece->bk_regn = std::make_unique<BK_REGN>(static_cast<const REGION_STATISTICS&>(*text));
        // Each region is followed by its pieces, and `pieces` keeps the same order. The merge
        // tells them apart by this.
        subsets.regions.push_back(piece.get());
        subsets.pieces.push_back(std::move(piece));
      }
      if (size) before = size;
      // The lines up to the first change stay in the region itself. Later ones go to the newest
      // piece, even if an earlier size comes back, so each piece is an unbroken run.
      if (POLY_REGN* const piece = subsets.regions.back(); piece != region) {
        region->lines.unlink(line);
        piece->lines.append_at_end(line);
      }
    }
    for (std::size_t i = first; i < subsets.regions.size(); ++i) count_characters(*subsets.regions[i]);
  }
}

void merge_regions_by_pitch(PITCH_SUBSETS& subsets) {
  POLY_REGN* region = nullptr;
  std::size_t next_piece = 0;
  for (POLY_REGN* subset : subsets.regions) {
    // Whatever is not the next piece in turn is a region of its own, and the pieces that follow
    // belong to it.
    if (next_piece == subsets.pieces.size() || subset != subsets.pieces[next_piece].get()) {
      region = subset;
      continue;
    }
    ++next_piece;
    // The piece is about to be destroyed, so its statistics move to its first line. This must
    // happen before the lines are appended, while that line can still be found at the front.
    if (LINE_REC* first = subset->lines.front()) first->line_ext = std::move(subset->bk_regn);
    // Appending in the order of the pieces restores the old order of the lines.
    region->lines.append_list(subset->lines);
  }
  subsets = {};
}

}  // namespace zenk
