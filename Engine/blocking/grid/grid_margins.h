// Columns show where text begins and ends at one x in line after line.
//
// Cells are marked where a wide gap ends or begins, and where a narrow one lies. Marks that stand below each other are
// chained into straight lines, all with one slope.
#pragma once

#include "Engine/blocking/grid/line_grid.h"
#include "Engine/blocking/records/grid_result.h"

namespace zenk {

void line_grid_mark_margins(LINE_GRID& grid);
// Finds the lines of one ALIGNMENT_KIND, but for the bars.
void line_grid_build_alignments(LINE_GRID& grid, ALIGNMENT_KIND kind, GRID_RESULT_LISTS& found);
// The slope that all lines found so far have in common; they take it.
void line_grid_common_slope(const LINE_GRID& grid, GRID_RESULT_LISTS& found);

}  // namespace zenk
