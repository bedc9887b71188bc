#include "Engine/pparse/nontext_regions.h"

namespace zenk {

void find_nontext_regions(StageContext&) {}

void nontext_regions_from_map(const CellMap&, POLY_LIST&) {}

std::optional<i32> gather_region_clumps(DLIST<CLUMP>&, POLY_REGN&, bool) { return {}; }

}  // namespace zenk
