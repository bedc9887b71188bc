// Second thoughts about line parts beside letters: an accent or an i looks like a piece of the rule that it stands in.
#pragma once

#include <span>

#include "Engine/pparse/maps/line_part_records.h"

namespace zenk {

// Smaller clumps tell nothing about what stands beside them.
i32 least_reviewing_height(i32 x_res);

// For each clump, which is no line part itself, and each line that it meets: decides which of the line's parts near the
// clump stay parts, and which are text. Verdicts of nearer letters prevail.
void review_line_parts(std::span<const LP_ENTRY> entries, i32 image_height);

}  // namespace zenk
