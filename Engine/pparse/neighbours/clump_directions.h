// Horizontal or vertical: decides for every clump which way its line runs.
#pragma once

#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/neighbours/neighbour_grid.h"

namespace zenk {

// Sets the kind of every link and marks the clumps of vertical text. Links and their neighbours must be there.
void clump_directions(POLY_REGN& region, NHOOD_GRAPH& graph);

// Makes the link's clump one of vertical text. It takes over what the turned search has found for its twin: its line is
// the column.
void mark_vertical(const NHOOD_LINK& link);

struct SIDE_NEIGHBOURS {
  CLUMP *left = nullptr, *right = nullptr;    // the nearest in its line
  i32 lo = -2147483647 - 1, hi = 2147483647;  // the nearest edges of what shares its rows
};
SIDE_NEIGHBOURS nhood_side_neighbours(const NHOOD_GRAPH& graph, const CLUMP& clump);

}  // namespace zenk
