/*
 * Reports success for colour parsing without touching the page, and answers filling method 1.
 */
#include "Orvel/colour_parse_job.h"

namespace zenk {

RECERR run_colour_parse(const CPage&, const CImage&, POLY_LIST&, ColourParse&) { return ERR_OK; }
void clear_edge_map_in_zones(const CPage&, CellMap&) {}

RECERR fast_zone_location(const CImage&, i32& filling_method) {
  filling_method = 1;
  return ERR_OK;
}

}  // namespace zenk
