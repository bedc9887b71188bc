/*
 * A pass that changes neither the map nor the cuts.
 */
#include "Engine/pparse/u_shaped_areas.h"

namespace zenk {

void u_shape_pass(CellMap&, const CellMap&, u8, const DLIST<ZONE_PART>&, std::vector<CUT_RUN>&) {}

}  // namespace zenk
