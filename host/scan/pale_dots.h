// Full stops, colons and commas that came out paler than the letters: soft scans spread so small a mark over the paper
// around it. Private to host/.
#pragma once

#include "host/scan/grey_cells.h"
#include "host/scan/mended_ink.h"

namespace zenk {

// The ink of `grey` gets the dots that stand where a line has its points: at the foot of a letter, or one
// above the other. False without memory.
bool restore_pale_dots(const CImage& grey, const GREY_CELLS& cells, i32 resolution, MENDED_INK& ink);

}  // namespace zenk
