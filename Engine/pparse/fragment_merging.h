// Joins the pieces of broken letters before lines are sought.
#pragma once

#include "Core/ocrclass/clump.h"

namespace zenk {

// `box` is the region's; `flags` are DECOMP_FLAGs.
void merge_fragments(const I2BOX& box, DLIST<CLUMP>& clumps, i32 dpi, u32 flags);

}  // namespace zenk
