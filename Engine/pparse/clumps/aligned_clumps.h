// Large characters that look like frames: what stands in a row or column of clumps is one of them.
#pragma once

#include <span>

#include "Core/ocrclass/records/outline_node.h"

namespace zenk {

// `nodes` have been looked at; the `containers` among them would be searched inside. Sets POLY_CLUMP on those that line
// up with their neighbours, and on a small region that only frames such an outline. `flags` are DECOMP_FLAGs.
void find_aligned_clumps(DLIST<POLY_BASE>& nodes, i32 x_res, std::span<POLY_BASE* const> containers, u32 flags);

}  // namespace zenk
