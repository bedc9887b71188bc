/*
 * Regroups the clumps of a fixed-pitch line until each cell holds one. CellSlicer walks the line
 * from left to right along its cell cuts: a clump that reaches past a cut is split there, and what
 * lies ahead of the cut is absorbed into the cell's first clump. For a split, each outline goes to
 * eggslice_cut_outline, which prefers an accepted chop chain near the cut to a straight one.
 * Changed clumps get new letters, and the line's baseboxes are rebuilt last. Baselines are
 * refitted after slicing, since they have to follow the new clumps.
 */
#include "Engine/blocking/pitch/cell_slicing.h"

#include <algorithm>

#include "Core/ocrclass/letters/clump_cutting.h"
#include "Core/ocrclass/outlines/outline_cutting.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/blocking/baselines/baseboxes.h"
#include "Engine/blocking/baselines/baseline_refit.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/pitch/pitch_evidence.h"
#include "Engine/chop/chain_chopper.h"
#include "Engine/chop/chop_point_finder.h"

namespace zenk {

namespace {

constexpr i32 CUT_SLACK = 1;  // pixels

// The best chain of chop points that starts at the cut, or null.
CHOP_PT* chain_at(const POLY_STEP& outline, i32 x) {
  CHOP_PT* best = nullptr;
  for (CHOP_PT* chop : outline.chops)
    if (is_chain_start(*chop) && chop_pt_test_flag(*chop, CHOP_PT::ACCEPTED) &&
        std::abs(chop->position.x - x) <= CUT_SLACK && (!best || chop->value > best->value))
      best = chop;
  return best;
}

}  // namespace

u8 eggslice_cut_outline(std::unique_ptr<POLY_STEP> outline, i32 x, POLY_LIST& left, POLY_LIST& right) {
  const I2BOX box = outline->box;
  // An outline that lies within a pixel of one side stays whole. The left side is asked first:
  // with x = 11, a box from 10 to 12 meets both tests and goes left.
  if (box.x1 - CUT_SLACK <= x || x <= box.x0 + CUT_SLACK) {
    (box.x1 - CUT_SLACK <= x ? left : right).append_at_end(outline.release());
    return 0;
  }
  const I2COORD bottom{clamp_i16(x), box.y1}, up{0, clamp_i16(-box.height())};
  CHOP_PT* const start = chain_at(*outline, x);
  if (!start) {
    cut_outline_segments(std::move(outline), bottom, up, left, right);
    return 0;
  }
  const u8 strength = static_cast<u8>(std::clamp<i32>(start->value, 0, 255));
  OWNED_DLIST<CHOP_PT> chain;
  // The chain is copied while the outline still stands, since its chop points are in the outline's
  // own list and the next call takes the outline away.
  copy_chop_chain(*start, chain);
  rebuild_outlines_from_segments(std::move(outline), chain, up, left, right);
  return strength;
}

namespace {

class CellSlicer {
 public:
  CellSlicer(LINE_REC& record, const CLUMP_READER& reader)
      : record_(record), line_(blocking_of(record)), reader_(reader) {}

  void slice() {
    const std::vector<PITCH_CUT>& cuts = line_.cell_cuts;
    CLUMP* clump = line_.clumps.front();
    for (std::size_t i = 0; i < cuts.size() && clump; ++i) {
      // Before a blank cell or at the last cut, a clump may stick out by 3 pixels instead of 1:
      // with x = 100, one that ends at 103 stays whole there, but is cut elsewhere.
      const bool ends_at_blank = i + 1 == cuts.size() || cuts[i + 1].kind == CUT_BEHIND_BLANK;
      clump = slice_cell(clump, cuts[i], ends_at_blank);
    }
    if (clump) merge_cell(*clump, nullptr);
    rebuild_line_baseboxes(line_);
  }

 private:
  // Takes what lies ahead of the cut into one cell. The first clump behind it.
  CLUMP* slice_cell(CLUMP* first, const PITCH_CUT& cut, bool ends_at_blank) {
    constexpr i32 SLACK = 1, SLACK_AT_BLANK = 3;
    const i32 x = cut.position;
    CLUMP* const behind = cut.kind == CUT_AT_CLUMP_END
                              ? first_behind(first, x)
                              : cut_at(first, x, ends_at_blank ? SLACK_AT_BLANK : SLACK, SLACK_AT_BLANK);
    // When nothing lies ahead of the cut, `behind` is `first` itself. Merging then would start at
    // its neighbour, never meet the end, and swallow the rest of the line.
    if (behind != first && cut.kind != CUT_BEHIND_BLANK) merge_cell(*first, behind);
    return behind;
  }

  // Letters that only reach over each other stay whole.
  CLUMP* first_behind(CLUMP* clump, i32 x) const {
    while (clump && clump->box.x0 + clump->box.x1 < 2 * x) clump = line_.clumps.get_next(clump);
    // The first clump whose middle is not ahead of x. One from 90 to 108 belongs ahead of a cut at
    // 100, as 198 < 200.
    return clump;
  }
  // A clump that begins at most `slack_at_begin` pixels ahead of x already counts as the next
  // cell's. One that cannot be split stays whole in the cell ahead.
  CLUMP* cut_at(CLUMP* clump, i32 x, i32 slack_at_end, i32 slack_at_begin) {
    while (clump && clump->box.x0 + slack_at_begin < x) {
      CLUMP* next = line_.clumps.get_next(clump);
      if (clump->box.x1 - slack_at_end > x)
        if (CLUMP* right = cut_clump(*clump, x)) next = right;
      clump = next;
    }
    return clump;
  }

  CLUMP* cut_clump(CLUMP& clump, i32 x) {
    if (std::ranges::any_of(clump.outlines, [](const POLY_STEP* outline) { return !outline->parent; })) return nullptr;
    // This has to come before the split, which chooses among the chop points that the outlines
    // have by then.
    find_postponed_cuts(clump);
    u8 strength = 0;
    const auto cut = [&](std::unique_ptr<POLY_STEP> outline, POLY_LIST& left, POLY_LIST& right) {
      strength = std::max(strength, eggslice_cut_outline(std::move(outline), x, left, right));
    };
    CLUMP* const right = clump_split_by(clump, cut, line_.clumps);
    if (!right) return nullptr;
    // The right piece keeps the strength of the strongest chop among the outlines, or 0 when they
    // were cut straight or not at all.
    right->chop_strength = strength;
    for (CLUMP* piece : {&clump, right}) {
      clump_check_chops(*piece);
      piece->line_link = &line_;
      piece->band_top = std::max(piece->band_top, piece->box.y0);
      piece->band_bottom = std::min(piece->band_bottom, piece->box.y1);
      read_anew(*piece);
    }
    return right;
  }

  void merge_cell(CLUMP& first, const CLUMP* end) {
    bool merged = false;
    // The neighbour is fetched anew each time, because the absorbed clump is gone. A null `end`
    // means up to the end of the line.
    for (CLUMP* next = line_.clumps.get_next(&first); next && next != end; next = line_.clumps.get_next(&first)) {
      line_.clumps.unlink(next);
      clump_absorb(first, std::unique_ptr<CLUMP>(next));
      merged = true;
    }
    clump_set_flags(first, CLUMP::LETTER_LIKE);
    if (merged) read_anew(first);
  }

  void read_anew(CLUMP& clump) {
    // The old letters describe outlines that have changed, so they go first. Without a reader the
    // new letter stays unread.
    clump.letters.delete_all();
    LETTER_REC& letter = *letter_for_clump(clump, nullptr);
    if (reader_) reader_(letter, line_.clumps, record_.region);
  }

  LINE_REC& record_;
  BK_LINE& line_;
  const CLUMP_READER& reader_;
};

}  // namespace

void eggslice_dot_matrix(LINE_REC& line, const CLUMP_READER& reader) {
  if (!blocking_of(line).cell_cuts.empty()) CellSlicer(line, reader).slice();
}

void eggslice_regions(std::span<POLY_REGN* const> regions, const CLUMP_READER& reader) {
  for (POLY_REGN* region : regions)
    if (region_test_flags(*region, POLY_REGN::FIXED_PITCH))
      for (LINE_REC* line : region->lines) eggslice_dot_matrix(*line, reader);
}

void eggslice_dot_matrix_regions(std::span<POLY_REGN* const> regions, const CLUMP_READER& reader) {
  eggslice_regions(regions, reader);
  for (POLY_REGN* region : regions)
    if (region_test_flags(*region, POLY_REGN::FIXED_PITCH)) refit_region_sublines(*region);
  refit_flagged_lines(regions);
}

}  // namespace zenk
