// Print that shines through from the back of the sheet. Private to host/.
#pragma once

#include "host/scan/grey_cells.h"

namespace zenk {

// `limits` has for each cell the grey below which a pixel of `grey` is ink. They fall where soft grey marks stand
// beside black letters, so that these marks are none.
void leave_out_back_print(const CImage& grey, const GREY_CELLS& cells, i32 resolution, CImage& limits);

}  // namespace zenk
