// The text lines that are being made in one row of cells of a line grid.
//
// A line's `top` and `bottom` are its extended band here: the straight lines along its letters, and what room there is
// above and below for ascenders, descenders and letters of another size.
#pragma once

#include "Engine/blocking/records/line_blocking.h"
#include "host/base/types.h"

namespace zenk {

struct ROW_LINES {
  f64 top = 0, bottom = 0;  // of its lines; set once these are in order
  OWNED_DLIST<LINE_REC> lines;
  BK_LINE* current = nullptr;   // of the list: the one that takes clumps; null: none does
  const CLUMP* last = nullptr;  // the clump placed last
};

// For whom a score is made: a line beside the one that is looked at, the first pass, the second pass to the left and to
// the right.
enum class GRID_PASS { NEIGHBOUR, FIRST, LEFTWARDS, RIGHTWARDS };

// How well a clump fits the row's lines, in pixels; `reach` is the widest gap inside a line. With `commit` the line
// that it fits best becomes the current one.
f64 row_lines_score(ROW_LINES& row, const CLUMP& clump, i32 reach, GRID_PASS pass, bool commit);

// A line for the clump, which is not in it yet.
BK_LINE& row_lines_new_line(ROW_LINES& row, const CLUMP& clump, f64 slope);

// Two lines share the room between them; null: all of it is the other's.
void share_room(BK_LINE* upper, BK_LINE* lower);
// The same for all lines of two rows that stand above each other. Lines of a row without another one get all there is.
void row_lines_extend_bounds(ROW_LINES* upper, ROW_LINES* lower);

}  // namespace zenk
