/*
 * Leaves region and graph untouched, and returns value-initialised neighbours for any clump.
 */
#include "Engine/pparse/clump_directions.h"

namespace zenk {

void clump_directions(POLY_REGN&, NHOOD_GRAPH&) {}

SIDE_NEIGHBOURS nhood_side_neighbours(const NHOOD_GRAPH&, const CLUMP&) { return {}; }

}  // namespace zenk
