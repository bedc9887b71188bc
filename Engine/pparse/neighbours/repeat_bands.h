// Runs of repeated clumps become lines: leaders and dotted rules are no text.
#pragma once

#include "Engine/pparse/neighbours/neighbour_grid.h"

namespace zenk {

// Follows every marked run. A straight and regular one becomes a record in the region's rule_parts, and its outlines
// are no clumps any more: the grid drops theirs when it is emptied.
void nhood_repeats(NHOOD_GRAPH& graph);

}  // namespace zenk
