/*
 * Traces the outlines of marked cells in a map and turns each into a text region, with the holes
 * as noise regions below it when the caller wants them.
 */
#include "Engine/pparse/text_regions.h"

#include "Core/ocrclass/chain_outline.h"
#include "Engine/pparse/cell_areas.h"

namespace zenk {

void Decolumn_text_regions(StageContext&) {}

void regions_from_map(const CellMap& map, bool with_holes, POLY_LIST& regions) {
  poly_delete_children(regions);
  const POLY_LIST outlines = cell_outlines(map, CELL_MAYBE | CELL_SPREAD, CELL_SEPARATOR);
  for (const POLY_BASE* outline : outlines) {
    auto region = region_from_cells(map, static_cast<const POLY_STEP&>(*outline), TEXT_REGN);
    i32 vertical = 0, horizontal = 0;
    for (const CELL_RUN& run : polygon_cells(map, *region))
      for (i32 x = run.x0; x < run.x1; ++x) {
        vertical += (map.row(run.y)[x] & CELL_VTEXT) != 0;
        horizontal += (map.row(run.y)[x] & CELL_HTEXT) != 0;
      }
    // The cells inside the region vote on its direction: 7 vertical against 5 horizontal ones make
    // it vertical, while a tie, 0 to 0 included, does not.
    region_set_flags(*region, POLY_REGN::VERTICAL_TEXT, vertical > horizontal);
    if (with_holes)
      for (const POLY_BASE* hole : outline->children)
        poly_add_child(*region, region_from_cells(map, static_cast<const POLY_STEP&>(*hole), NOISE_REGN).release());
    regions.append_at_end(region.release());
  }
}

}  // namespace zenk
