// Line bodies: for each clump the band of rows that the bodies of its line's letters cover, without ascenders and
// descenders, read off a profile of the ink around it.
#pragma once

#include "Engine/pparse/neighbours/neighbour_grid.h"

namespace zenk {

// Makes the profile of all clumps in the grid.
void nhood_strip_profile(NHOOD_GRAPH& graph);
// Finds the bodies of the clumps that were filed since the last call. Ends early when the job is cancelled.
void nhood_make_lines(NHOOD_GRAPH& graph);
void makeline(NHOOD_GRAPH& graph, CLUMP& clump);

}  // namespace zenk
