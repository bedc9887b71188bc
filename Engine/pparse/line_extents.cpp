/*
 * Leaves the set as it is; both merges report no joins.
 */
#include "Engine/pparse/line_extents.h"

namespace zenk {

void link_line_neighbours(CL_SET&) {}
void calc_3lines(CL_SET&) {}
i32 merge_3lines(CL_SET&) { return 0; }
i32 merge_bullets(CL_SET&) { return 0; }

}  // namespace zenk
