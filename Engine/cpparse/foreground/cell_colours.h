// The fills of table cells.
#pragma once

#include "Engine/cpparse/foreground/printed_items.h"

namespace zenk {

// Gives every cell of every table zone its fill, NO_COLOUR where it is that of the paper. The cells of a row whose
// colours hardly differ get one.
void find_cell_fills(const CForeground& foreground);
// Without a colour image a cell is black or paper.
void find_black_cells(CPage& page, const CImage& ink);

}  // namespace zenk
