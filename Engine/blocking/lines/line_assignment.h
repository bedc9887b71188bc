// Puts clumps into lines, one by one from left to right.
#pragma once

#include <span>

#include "Engine/blocking/lines/line_band_search.h"
#include "Engine/blocking/records/region_blocking.h"
#include "host/base/types.h"

namespace zenk {

enum class ASSIGN_MODE {
  KNOWN_LINES,  // to lines that hold the clump; makes none
  ALL,          // also to lines that it only touches; what fits none starts a line
  FIRST,        // only to a line that holds it, and never where several do; what fits none starts a line
};

// What one line may be: as high as `tolerance`, with `gap` pixels between clumps.
struct LINE_LIMITS {
  f64 tolerance = 0;
  i32 gap = 0;
};
LINE_LIMITS line_limits(const BK_REGN& text);

// Moves the clump at the iterator into one of the region's lines, and goes on to the next clump; `shift` turns its rows
// level. Null: the clump stays.
BK_LINE* assign_clump_to_line(DLIST_ITERATOR<CLUMP>& clump, f64 shift, ASSIGN_MODE mode, const LINE_LIMITS& limits,
                              POLY_REGN& region, LINE_BLOCKS& lines);

// Assigns a list that runs from left to right, along the skew of the region. How many clumps started a line.
i32 assign_clump_list(DLIST<CLUMP>& clumps, ASSIGN_MODE mode, const LINE_LIMITS& limits, POLY_REGN& region);

// The first lines of every region, each with a slope of its own. A first estimate of the page's skew.
f64 assign_first(std::span<POLY_REGN* const> regions);

}  // namespace zenk
