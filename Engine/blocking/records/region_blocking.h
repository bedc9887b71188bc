// What blocking knows of a text region: the sizes of its letters and lines, its pitch, and the clumps it has set aside.
//
// Every text region with lines carries one BK_REGN. Its numbers are those of the region's lines as they were measured
// last; who changes the lines clears SUBLINES_DONE.
#pragma once

#include <span>
#include <vector>

#include "Core/ocrclass/base/extender.h"
#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/blocking/records/line_blocking.h"
#include "Engine/blocking/records/text_size.h"
#include "host/base/types.h"

namespace zenk {

inline constexpr i32 NO_VERDICT = 2147483647;

// What is copied to a region that is split off another one.
struct REGION_STATISTICS {
  // Orientation.
  i32 non_junk = 0;  // 1: takes part in the vote
  f64 nj_frac = 0;   // share of its clumps that look like characters
  struct ORIENTATION {
    f64 spacing = 0, clear_gap = 0, spread = 0, shape = 0;
  } rotated;  // of the first of the two readings
  f64 clear_gap = 0, spread = 0, shape = 0;
  u32 grid_split = 0;

  // Lines.
  i32 left_x = 0;          // left edge: where the heights of lines are compared
  i32 med_size = 1;        // median height of the clumps, at least 1
  i32 min_size = 0;        // what is lower is no text
  f64 skew = 0;            // dy / dx
  f64 spacing = 0;         // median distance of two lines
  f64 spacing_spread = 0;  // distance of its quartiles; 0 for few lines
  f64 mean_bottom_rms = 0;
  i32 clump_count = 0;  // in its lines
  i32 char_count = 0;

  // Pitch.
  f64 dot_matrix = 0;
  f64 min_pitch = 0, max_pitch = 0;
  f64 fixed_pitch = 0;
  f64 pitch_median = 0;
  i32 pitch_samples = 0;
  i32 sp_gaps = 0, viable_gaps = 0, dm_gaps = 0;
  f64 fixed_good = 0, chop_good = 0, FP_metric = 0, blank_good = 0, chop_good2 = 0, var = 0, ev_var = 0;
  f64 digit_frac = 0, fp_ev = 0;
  i32 good_blanks = 0;
  i32 reference_verdict = NO_VERDICT;  // of the page's reference boxes: reference_pitch_verdict
  i32 reference_pitch = 0;
  u32 pitch_class = 0, pitch_kind = 0;  // 0 to 6 each
};

struct BK_REGN final : EXTENDER, REGION_STATISTICS {
  enum FLAG : u32 { SUBLINES_DONE = 0x1 };  // baselines and x-heights are those of its lines

  BK_LINE *first_line = nullptr, *last_line = nullptr;  // that the spacing was measured with; lines of the region
  std::vector<i32> pitch_cells;
  OWNED_DLIST<CLUMP> small_clumps, large_clumps;  // beyond the sizes of its text
  TEXT_SIZES text_sizes;
  u32 flags = 0;  // FLAG

  BK_REGN() = default;
  explicit BK_REGN(const REGION_STATISTICS& statistics) : REGION_STATISTICS(statistics) {}
};

inline bool bk_regn_test_flag(const BK_REGN& text, u32 mask) { return (text.flags & mask) != 0; }
inline void bk_regn_set_flag(BK_REGN& text, u32 mask, bool on = true) {
  text.flags = on ? text.flags | mask : text.flags & ~mask;
}

// Null before blocking has made the region's lines.
inline BK_REGN* blocking_of(const POLY_REGN& region) { return static_cast<BK_REGN*>(region.bk_regn.get()); }
BK_REGN& make_blocking_record(POLY_REGN& region);  // the region's own, made when there is none

// Ends a line of the region, with its clumps.
void region_delete_line(POLY_REGN& region, LINE_REC& line);

// The size of a line's text in pixels: its first text size, else that of its region, else what follows from the median
// height of the region's clumps.
struct LETTER_HEIGHTS {
  f64 x = 0, cap = 0, descender = 0;
};
LETTER_HEIGHTS text_size_of(const BK_LINE& line, const BK_REGN& text);

// Measure the distances of the region's lines: by the straight fits of their clumps (true when there are lines at all),
// or by their baseline curves and text sizes.
bool bk_regn_line_stats(BK_REGN& text, const POLY_REGN& region);
void bk_regn_height_stats(BK_REGN& text, const POLY_REGN& region);
void bk_regn_spacing_stats(const BK_REGN& text, POLY_REGN& region);  // sets the region's alignment
// The alignment (POLY_REGN::ALIGNMENT) of some lines of several regions, from top to bottom, between these edges.
u32 alignment_of_lines(std::span<const BK_LINE* const> lines, const I2BOX& box);

// Folds the numbers and the clumps set aside of a region into those of the region that takes it in.
void bk_regn_merge_stats(BK_REGN& text, BK_REGN& merged);
u32 merge_pitch_class(u32 a, u32 b);  // the stronger one
inline bool is_picture(const POLY_REGN& region) { return region.type == GRAPHIC_REGN || region.type == PICTURE_REGN; }

}  // namespace zenk
