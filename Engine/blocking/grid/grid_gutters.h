// What the margins of a page mean: gutters that are free of text, thin vertical bars, and the pitch of typed letters.
#pragma once

#include "Engine/blocking/grid/line_grid.h"
#include "Engine/blocking/records/grid_result.h"

namespace zenk {

// The distance at which gaps between letters repeat across the page; false, and a pitch of 0, when they do not. Sorts
// all lines by their offsets.
bool line_grid_find_pitch(const LINE_GRID& grid, GRID_RESULT_LISTS& found);
// Drops the margins that many gaps of typed text have made by chance.
void line_grid_prune_margins(GRID_RESULT_LISTS& found);
// A left and a right margin at one place are a thin bar, whose pieces are deleted.
void line_grid_find_bars(LINE_GRID& grid, GRID_RESULT_LISTS& found);
// Keeps the margins whose gutter is empty.
void line_grid_pair_margins(const LINE_GRID& grid, GRID_RESULT_LISTS& found);

}  // namespace zenk
