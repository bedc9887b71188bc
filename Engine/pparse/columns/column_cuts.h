// Column cuts: the blank lanes that part columns and stacked blocks.
//
// A cut is a ZONE_PART of PART_HORIZONTAL or PART_VERTICAL: its line runs along the middle of the lane, `thickness` is
// the lane's width. All numbers are cells of the map that it was found in.
#pragma once

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/records/cell_map.h"

namespace zenk {

struct CUT_OPTIONS {
  bool vertical_cuts = true;  // false: only cuts between stacked blocks
  i32 gap_estimate = 0;       // width of a gap between columns, in quarter cells; 0: from the text's size
  u32 flags = 0;              // DECOMP_FLAG
};

// Cuts the text regions of a map, which know their holes: one that falls apart is replaced by its pieces, and these are
// cut again. Blank cells under a cut lose CELL_SPREAD; on a dirty page specks there go, too. The cuts go to the front
// of the list, whether or not they part a region. They lean as the page does.
//
// The first takes the regions of horizontal text, the second those of VERTICAL_TEXT, whose lines run downwards: what is
// said of horizontal cuts holds for the vertical ones there, also for `vertical_cuts`.
void cut_region_columns(CellMap& map, const CellMap& levels, POLY_LIST& regions, DLIST<ZONE_PART>& cuts,
                        const CUT_OPTIONS& options);
void cut_vertical_text_columns(CellMap& map, const CellMap& levels, POLY_LIST& regions, DLIST<ZONE_PART>& cuts,
                               const CUT_OPTIONS& options);

}  // namespace zenk
