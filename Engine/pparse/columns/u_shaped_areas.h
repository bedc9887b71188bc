// Text in the shape of a U or a ring: its pocket is filled, or its arms are cut off.
#pragma once

#include <vector>

#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/records/cell_map.h"

namespace zenk {

// Goes over the areas of cells that have a bit of `mask`. Filled cells get CELL_SPREAD, cut ones lose the bits of the
// mask. A column cut (in cells) keeps a pocket open. Appends the cuts that it made.
void u_shape_pass(CellMap& map, const CellMap& levels, u8 mask, const DLIST<ZONE_PART>& column_cuts,
                  std::vector<CUT_RUN>& cuts);

}  // namespace zenk
