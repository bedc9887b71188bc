// Blocks of text lines on a cell map, for East Asian text.
#pragma once

#include "Core/ocrclass/clump.h"
#include "Engine/pparse/cell_map.h"

namespace zenk {

// Sets the cells that lie inside blocks, and no others, to 0xff. Clumps of one character come back as one.
void compute_block_map(DLIST<CLUMP>& clumps, i32 x_res, i32 y_res, CellMap& blocks);

}  // namespace zenk
