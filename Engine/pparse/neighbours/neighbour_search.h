// The neighbourhood step: which clumps stand in lines of text.
#pragma once

#include "Core/ocrclass/records/region.h"

namespace zenk {

struct NHOOD_OPTIONS {
  u32 flags = 0;                // DECOMP_FLAG
  bool force_vertical = false;  // text may run downwards whatever the flags say
  bool weak_peaks = false;      // few letters make a line: PDF pages
};

// Fills the neighbourhood fields of the region's clumps, broken letters joined, and turns leaders into lines. True when
// the flags ask for vertical text and there is some. Without them, only single upright lines that stand clear of other
// text are marked as vertical. A job that is cancelled meanwhile leaves the region with some of its clumps.
bool search_neighbourhood(POLY_REGN& region, i32 dpi, const NHOOD_OPTIONS& options);

// Clumps too small for the search follow the direction of most text in their table's cells.
void cells_left_out_direction(POLY_REGN& table);

}  // namespace zenk
