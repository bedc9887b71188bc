// Stains: ink that was smeared, or dust that was rubbed in. They are rough, and lighter than the letters in them.
// Private to host/.
#pragma once

#include "host/scan/grey_cells.h"

namespace zenk {

// Takes out of `bw`, which was made of `grey`, what is not nearly as dark in a stain as the letters there, and the pale
// smears beside it. False: there is no memory.
bool remove_stains(const CImage& grey, const GREY_CELLS& cells, i32 resolution, CImage& bw);

}  // namespace zenk
