// The binariser's view of a grey image, cell by cell. Private to host/.
#pragma once

#include "host/image/image.h"

namespace zenk {

// Around each cell of `size` x `size` pixels its paper and its ink, and its own darkest pixel, as 8-bit images.
struct GREY_CELLS {
  i32 size;
  const CImage &paper, &ink, &darkest;
  f32 roughness;  // how much darker than the paper pixels are where nothing is printed, as a share of its grey
  f32 print;      // the same for most letters
};

}  // namespace zenk
