// Another way to make text lines: on the line grid, where a clump only looks at the rows of cells around its own.
//
// The first pass goes from left to right and learns the slope. Then lines are parted where their halves disagree, and
// joined where they stand at one height; the second pass places what is left.
#pragma once

#include "Engine/blocking/grid/line_grid.h"
#include "Engine/blocking/grid/row_lines.h"
#include "host/base/types.h"

namespace zenk {

struct GRID_SKEW {
  f64 slope = 0;
  i32 weight = 0;  // how much text tells; 0 nothing
};
GRID_SKEW grid_assign_first(LINE_GRID& grid);
void grid_assign_second(LINE_GRID& grid, f64 slope);
void grid_set_skew(LINE_GRID& grid, f64 slope);  // of all lines

// Moves the clump at the iterator into a line near that row of cells. The row's lines, or null when it stays; either
// way the iterator goes on to the next clump.
ROW_LINES* grid_place_clump(LINE_GRID& grid, DLIST_ITERATOR<CLUMP>& place, i32 row, f64 slope, GRID_PASS pass);

// Parts, joins and orders lines. How many there are more.
i32 grid_split_merge(LINE_GRID& grid);
// Cuts a line at a gap wider than `gap` where the letters on both sides do not stand on one line. The new line, or
// null.
std::unique_ptr<LINE_REC> bk_line_find_break(BK_LINE& line, i32 gap, i32 min_size);

inline i32 grid_reach(const LINE_GRID& grid) { return 4 * grid.median_height; }  // widest gap inside a line

}  // namespace zenk
