// Where a drawn page shows something else than text and rules: a map of cells, and the regions that it makes.
#pragma once

#include "Engine/pparse/pdf/region_moves.h"
#include "Engine/pparse/records/cell_map.h"
#include "host/image/image.h"

namespace zenk {

// The ink of the tree as CELL_GRAPHIC, rules and the sides of boxes as CELL_SEPARATOR.
CellMap map_drawing(const POLY_LIST& tree, const CPage& page, const PIXELS& image);

// Makes a drawing of each area of ink that is no text, in the region that holds it, and regions of the user's zones.
void make_drawing_regions(CPage& page, POLY_LIST& tree, CellMap map, const PIXELS& image);

}  // namespace zenk
