// Joins the cuts of a region into a network in which every end meets the region's edge or another cut.
#pragma once

#include "Engine/pparse/cut_detection.h"

namespace zenk {

struct CUT_NETWORK {
  OWNED_DLIST<ZONE_PART> horizontal;  // by y, then x
  OWNED_DLIST<ZONE_PART> vertical;    // by x, then y
};

// Attaches loose ends, `early` by seeking further cuts beside them, and drops the cuts that stay loose.
void settle_cut_network(CUT_NETWORK& cuts, CUT_AREA& area, bool early);
// Parts the cuts that cross each other; whether there were any.
bool split_crossing_cuts(CUT_NETWORK& cuts, const CUT_AREA& area);

}  // namespace zenk
