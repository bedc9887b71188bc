// Second thoughts about the cell map: broken separators, and clumps that are not what their surroundings are.
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Closes the gaps of vertical separators.
void extrapolate_separators(CellMap& map);

// Each takes the clumps of one kind, judges them anew by the cells around, and paints those that change.
void recheck_small_noise_clumps(StageContext& stage);
void demote_isolated_text(StageContext& stage);
void resolve_maybes(StageContext& stage);
// The kind that the cells around a clump suggest: text, maybe or noise. `relaxed` takes less text for an answer.
int recheck_clump_kind(const CLUMP& clump, const CellMap& map, bool lenient, bool relaxed);

// Leaves each cell one kind, text and graphic apart, and drops CELL_SPREAD.
void apply_map_cleanup(CellMap& map);

// The enclosing map as far as it holds for a region: a map of the page, 0 outside the region. Its text regions have no
// graphic cells; its rule lines and frame are CELL_SPREAD.
CellMap copy_page_map_into_region(const POLY_REGN& region, const CellMap& enclosing);
// Brings the graphic cells of such a map into the region's, but for those at its text and separators, which are
// cleared.
void merge_page_map(CellMap& map, CellMap& page);

}  // namespace zenk
