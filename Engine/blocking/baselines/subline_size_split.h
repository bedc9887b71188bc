// Cuts text lines where the letters change size: a heading that runs on as body text, or columns set in two sizes.
//
// Goes by the readings of letters, which tell an "x" from a capital. Without readings no line is cut, and zone
// location has none: clump_classify.h says why.
#pragma once

#include <span>

#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

// Looks at regions whose sublines are not done; with `one_line_regions` only at those of one line.
void split_sublines_by_size(std::span<POLY_REGN* const> text_regions, bool one_line_regions);

}  // namespace zenk
