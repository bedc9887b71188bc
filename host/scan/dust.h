// Specks that lie all over a scan: of a dirty glass, a faulty sensor, or grey that a machine made black and white.
#pragma once

#include "host/image/image.h"

namespace zenk {

// Removes specks of up to so many pixels across and down from a 1-bit image, size by size, while they outnumber all
// that is larger; or all of them, when it is known that they are none of the print. False without memory.
bool remove_dust(CImage& bw, i32 largest, bool surely, bool (*stopped)());

}  // namespace zenk
