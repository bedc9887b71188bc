// Makes one text region of two, with the lines of both in order. Every join of regions whose lines have been made ends
// here.
//
// The small joins that need no look at the columns stand here as well: texts that lie on each other, and the pieces of
// a single line.
#pragma once

#include "Engine/blocking/records/region_blocking.h"
#include "Engine/blocking/tidy/regions/boxup.h"
#include "host/base/types.h"

namespace zenk {

// `absorbed` ends: it leaves the list and the tree. Lines that lie level and close together become one. The sublines of
// the region are to be made anew, and its outline, too (POLY_REGN::CHANGED).
void merge_regions(POLY_REGN& region, POLY_REGN& absorbed, REGION_LIST& texts, bool one_line_regions);

// Both return the number of joins. `columns` are regions of the page's columns.
i32 join_overlapping_regions(REGION_LIST& texts, const DLIST<POLY_BASE>& columns, bool one_line_regions);
i32 join_one_line_regions(REGION_LIST& texts, bool one_line_regions);

// A speck that makes up the last line of the upper region, and stands in the first line of the lower one, goes there.
void move_lone_small_line(POLY_REGN& a, POLY_REGN& b, const REGION_LIST& texts);

// Between lines that stand side by side; negative where they overlap. 32767 when no line of one does.
i32 region_horizontal_gap(const POLY_REGN& a, const POLY_REGN& b);

}  // namespace zenk
