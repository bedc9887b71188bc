// Horizontal rules in text, solid or made of dots and dashes: leaders of tables of contents, lines to write on.
//
// Cells that a rule crosses are marked and chained into rows, one for each row of cells. The dots of a row that text
// does not run through are no text, and go.
#pragma once

#include <span>

#include "Core/ocrclass/records/region.h"
#include "Engine/blocking/grid/line_grid.h"

namespace zenk {

// Marks the rules of the regions and of all that holds them. Vertical ones count as margins.
void line_grid_mark_rules(LINE_GRID& grid, std::span<POLY_REGN* const> regions);
void line_grid_mark_dotted_cells(LINE_GRID& grid);
void line_grid_build_rule_rows(LINE_GRID& grid);
// Deletes the dots and dashes that lie on the rows, and on their continuation to both sides.
void line_grid_claim_rule_rows(LINE_GRID& grid);

}  // namespace zenk
