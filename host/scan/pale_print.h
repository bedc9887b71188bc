// Print that is pale in parts of a sheet, as sun on thermal paper and worn ribbons leave it. Private to host/.
#pragma once

#include "host/scan/grey_cells.h"

namespace zenk {

// `pale` gets a bit for each cell around which the darkest letters are pale. `resolution` is that of the image. A sheet
// `is_faint` when hardly anything but its edges is black, and its paper so clean that the faintest letters stand out.
bool find_pale_print(const GREY_CELLS& cells, i32 resolution, CImage& pale, bool& is_faint);

}  // namespace zenk
