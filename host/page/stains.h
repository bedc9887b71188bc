// Stains: ink that was smeared, or dust that was rubbed in. They are rough, and lighter than the letters in them.
#pragma once

#include "host/base/types.h"
#include "host/image/image.h"

namespace zenk {

// What each cell of a grey image is like, as 8-bit images of one pixel a cell.
struct GreyCells {
  i32 size = 0;  // pixels
  CImage mean, darkest, paper;
};

// Takes out of `bw`, which was made of `grey`, what is not nearly as dark in a stain as the letters there, and the pale
// smears beside it. False: there is no memory.
bool remove_stains(const CImage& grey, i32 resolution, const GreyCells& cells, CImage& bw);

}  // namespace zenk
