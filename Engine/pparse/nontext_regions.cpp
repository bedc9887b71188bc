/*
 * Turns a cell map into graphic regions: the list is emptied first, then each outline found over
 * the maybe, noise, graphic and vertical text cells yields one region, which the list takes over.
 */
#include "Engine/pparse/nontext_regions.h"

#include "Core/ocrclass/chain_outline.h"
#include "Engine/pparse/cell_areas.h"

namespace zenk {

void find_nontext_regions(StageContext&) {}

void nontext_regions_from_map(const CellMap& map, POLY_LIST& regions) {
  poly_delete_children(regions);
  const POLY_LIST outlines = cell_outlines(map, CELL_MAYBE | CELL_NOISE | CELL_GRAPHIC | CELL_VTEXT, CELL_SEPARATOR);
  for (const POLY_BASE* outline : outlines)
    regions.append_at_end(region_from_cells(map, static_cast<const POLY_STEP&>(*outline), GRAPHIC_REGN).release());
}

std::optional<i32> gather_region_clumps(DLIST<CLUMP>&, POLY_REGN&, bool) { return {}; }

}  // namespace zenk
