// Joins lines that lie inside, upon or close beside each other, and what stands in the gap between two pieces of a
// line.
//
// As every merge: the number of joins; what is absorbed stays in the set, marked.
#pragma once

#include "Engine/pparse/text_lines/text_line_records.h"

namespace zenk {

i32 merge_enclosed_lines(CL_SET& set);  // those inside a line's box, or a little above and below it
i32 merge_band_overlaps(CL_SET& set);   // those of the same rows that overlap
i32 merge_near_lines_left(CL_SET& set);
i32 merge_near_lines_right(CL_SET& set);
i32 merge_stacked_lines(CL_SET& set);  // pieces above each other in the gap of a line
i32 merge_gap_rows(CL_SET& set);       // both sides of a gap with what stands in it, in an evenly spaced column

// Whether enough characters of `line` have one in `other` with the same top and bottom, within the tolerance.
bool lines_share_heights(const CL_SET& set, const CL_LINE& line, const CL_LINE& other, i32 tolerance);

}  // namespace zenk
