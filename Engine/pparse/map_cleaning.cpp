/*
 * Leaves cells and clumps as they are: a recheck answers with the kind the clump already carries,
 * and the map copied for a region is empty.
 */
#include "Engine/pparse/map_cleaning.h"

#include "Core/ocrclass/clump.h"

namespace zenk {

void extrapolate_separators(CellMap&) {}

void recheck_small_noise_clumps(StageContext&) {}
void demote_isolated_text(StageContext&) {}
void resolve_maybes(StageContext&) {}
int recheck_clump_kind(const CLUMP& clump, const CellMap&, bool, bool) { return clump_aux(clump); }

void apply_map_cleanup(CellMap&) {}

CellMap copy_page_map_into_region(const POLY_REGN&, const CellMap&) { return {}; }
void merge_page_map(CellMap&, CellMap&) {}

}  // namespace zenk
