/*
 * No merge changes the set it is given: each one reports 0, and no two lines count as sharing
 * their heights.
 */
#include "Engine/pparse/near_line_merges.h"

namespace zenk {

i32 merge_enclosed_lines(CL_SET&) { return 0; }
i32 merge_band_overlaps(CL_SET&) { return 0; }
i32 merge_near_lines_left(CL_SET&) { return 0; }
i32 merge_near_lines_right(CL_SET&) { return 0; }
i32 merge_stacked_lines(CL_SET&) { return 0; }
i32 merge_gap_rows(CL_SET&) { return 0; }
bool lines_share_heights(const CL_LINE&, const CL_LINE&, i32) { return false; }

}  // namespace zenk
