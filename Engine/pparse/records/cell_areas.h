// Areas of connected cells, as outlines and as regions. Cells that touch at a corner are connected.
#pragma once

#include <memory>

#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/records/cell_map.h"

namespace zenk {

// The outlines of all cells that have a bit of `any_of` and none of `none_of`, in cells from the map's corner. Holes
// hang below their outline, islands below the hole.
POLY_LIST cell_outlines(const CellMap& map, u8 any_of, u8 none_of);
// A region around such an outline, in page pixels; without children.
std::unique_ptr<POLY_REGN> region_from_cells(const CellMap& map, const POLY_STEP& outline, REGION_TYPE type);

// Replaces the list's regions by one for each connected area of CELL_MAYBE and CELL_SPREAD without CELL_SEPARATOR, in
// the order of their outlines; vertical text is flagged. `with_holes`: the holes of an area are its children.
void regions_from_map(const CellMap& map, bool with_holes, POLY_LIST& regions);

}  // namespace zenk
