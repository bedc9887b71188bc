// How far the lines of text on a page lean. Private to host/.
#pragma once

#include "host/image/image.h"

namespace zenk {

struct LINE_LEAN {
  f32 degrees = 0;     // clockwise, to set the lines straight
  f32 confidence = 0;  // how much sharper lines show then than at the worst angle; 0 when nothing leans for certain
};

// Looks at the rows of a 1-bit image from `top` to `bottom`, and up to 7 degrees to both sides.
LINE_LEAN find_line_lean(const CImage& bits, i32 top, i32 bottom);
inline LINE_LEAN find_line_lean(const CImage& bits) { return find_line_lean(bits, 0, bits.height); }

}  // namespace zenk
