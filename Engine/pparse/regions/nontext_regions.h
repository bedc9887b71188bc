// Pictures and drawings from the cell map.
#pragma once

#include <optional>

#include "Core/ocrclass/places/picking_grid.h"
#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Makes a child region for every connected area of non-text that holds enough, with the clumps and outlines inside.
void find_nontext_regions(StageContext& stage);

// Replaces the list's regions by a GRAPHIC_REGN for each connected area of CELL_MAYBE, CELL_NOISE, CELL_GRAPHIC and
// bridged gaps without CELL_SEPARATOR.
void nontext_regions_from_map(const CellMap& map, POLY_LIST& regions);

// Moves the clumps that lie inside a region into it, and their outlines below it; sets its `textline`, which is
// returned, and whether it is inverse. Nothing when none of them is more than a speck: they are then back in the list.
// With `always` it takes them all the same. `clumps` may be the region's own.
std::optional<i32> gather_region_clumps(DLIST<CLUMP>& clumps, POLY_REGN& region, bool always);
// The same for one of many regions.
std::optional<i32> gather_region_clumps(PICKING_GRID<CLUMP>& clumps, POLY_REGN& region, bool always);

}  // namespace zenk
