#include "Engine/pparse/column_cuts.h"

namespace zenk {

void cut_region_columns(CellMap&, const CellMap&, POLY_LIST&, DLIST<ZONE_PART>&, const CUT_OPTIONS&) {}
void cut_vertical_text_columns(CellMap&, const CellMap&, POLY_LIST&, DLIST<ZONE_PART>&, const CUT_OPTIONS&) {}

}  // namespace zenk
