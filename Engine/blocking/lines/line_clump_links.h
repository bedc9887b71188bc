// Hands the letters of a region to its lines, and back.
//
// Whoever looks at a region's letters finds them in its `clumps`, line by line; each knows its line (line_link). Only
// blocking, and the stages that prepare letters for recognition, work with the lists of the lines.
#pragma once

#include <span>

#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

void region_takes_clumps(POLY_REGN& region);
void lines_take_clumps(POLY_REGN& region);

// As region_takes_clumps, for recognition: letters know the clump that follows theirs, and each line ends with a space.
void attach_clumps_to_lines(std::span<POLY_REGN* const> text_blocks);

}  // namespace zenk
