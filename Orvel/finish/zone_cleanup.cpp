#include "Orvel/finish/zone_cleanup.h"

namespace zenk {

void place_pictures_in_text(CPage&, POLY_LIST&, std::span<POLY_REGN* const>, std::span<POLY_REGN* const>) {}
RECERR AdjustZoneCoord(CPage&, u32) { return ERR_OK; }
void SimplifyZones(CPage&, const PIXELS&) {}
void remove_zone_overlaps(CPage&) {}

}  // namespace zenk
