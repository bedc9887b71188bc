// Text sizes of lines with few letters, from the longer lines around them.
//
// "one." and "1998" show a single height, and not whether it is that of an "x" or of a capital. Longer lines show both.
// The size among theirs that explains the letters of a short line best tells what each of its letters is.
#pragma once

#include <span>

#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

// Every line has its first text size as it was measured. Leaves lines alone whose letters have been read, and those
// that no size suits.
void size_short_lines(std::span<POLY_REGN* const> text_regions);

}  // namespace zenk
