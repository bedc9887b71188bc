// How well characters of one width fit a region's text.
//
// A comb of cells is laid over each line: in fixed pitch every letter stands in the middle of a cell, whatever its
// width. Letters that touch take several cells.
#pragma once

#include "Engine/blocking/records/region_blocking.h"
#include "host/base/types.h"

namespace zenk {

// Finds the pitch between min_pitch and max_pitch that fits best (fixed_pitch; 0 when there is nothing to measure).
void measure_pitch_gaps(POLY_REGN& region);

// Score the region's fixed_pitch: FP_metric, the distance of letters from the middles of their cells, low for fixed
// pitch; chop_good, the share of letters that the cells would cut; fp_ev, how much text tells.
void fixed_pitch_metric(POLY_REGN& region);
// Gaps between words, and those of them that are whole cells wide.
struct BLANK_COUNT {
  i32 good = 0, all = 0;
};
BLANK_COUNT count_good_blanks(const POLY_REGN& region);

// Share of digits less that of punctuation, in what the letters of the region may be.
f64 digit_fraction(const POLY_REGN& region);

// Where the line is cut into cells of that width: between letters where there is a gap, else at the best place nearby.
enum CELL_CUT : i16 {
  CUT_IN_GAP = 1,
  CUT_AT_CLUMP_END,
  CUT_BEHIND_BLANK,  // the cell on the left is empty
  CUT_AT_CHOP_POINT,
  CUT_IN_INK,
};
void make_cell_cuts(BK_LINE& line, f64 pitch);

}  // namespace zenk
