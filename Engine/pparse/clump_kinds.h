// The first map of a region: what its outlines, sub-regions and clumps are, each taken by itself.
#pragma once

#include "Engine/pparse/parse_job.h"

namespace zenk {

// Gives every clump its map kind and paints it.
void compute_maps(StageContext& stage);

// The text size that a clump of text paints (TTBK_INFO::levels), 0 when it tells none.
i32 clump_text_level(const CLUMP& clump);

}  // namespace zenk
