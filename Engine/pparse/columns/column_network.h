// Joins the cuts of a region into a network in which every end meets the region's edge or another cut.
//
// Only such cuts part anything. Cuts that cross are split there, so that each piece ends on a cut.
#pragma once

#include "Core/ocrclass/base/owned_list.h"
#include "Engine/pparse/columns/cut_detection.h"

namespace zenk {

struct COLUMN_CUTS {
  OWNED_DLIST<ZONE_PART> horizontal;  // by y, then x
  OWNED_DLIST<ZONE_PART> vertical;    // by x, then y

  OWNED_DLIST<ZONE_PART>& along(Axis axis) { return axis == Axis::X ? horizontal : vertical; }
  const OWNED_DLIST<ZONE_PART>& along(Axis axis) const { return axis == Axis::X ? horizontal : vertical; }
};

// Attaches loose ends, `early` by seeking further cuts beside them, and drops the cuts that stay loose.
void settle_cut_network(COLUMN_CUTS& cuts, const CUT_AREA& area, bool early);
// Parts the cuts that cross each other; whether there were any.
bool split_crossing_cuts(COLUMN_CUTS& cuts, const CUT_AREA& area);

}  // namespace zenk
