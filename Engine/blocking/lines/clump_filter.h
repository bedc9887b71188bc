// Sorts out the clumps of a region that are much smaller or larger than its text, before lines are made.
#pragma once

#include <span>

#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

// Leaves the text in the region's list and moves the others to its BK_REGN, which gets med_size, min_size and left_x.
void filter_clumps(std::span<POLY_REGN* const> regions);

// Moves clumps beyond 0.4 to 1.6 of the median height to the ends of `small` and `large`.
struct CLUMP_SIZES {
  i32 med_size = 1;
  i32 min_size = 0;         // what is lower is no text
  i32 left_x = 2147483647;  // of all clumps
};
CLUMP_SIZES filter_by_height(DLIST<CLUMP>& clumps, DLIST<CLUMP>& small, DLIST<CLUMP>& large);      // of their bands
CLUMP_SIZES filter_by_box_height(DLIST<CLUMP>& clumps, DLIST<CLUMP>& small, DLIST<CLUMP>& large);  // of their boxes

}  // namespace zenk
