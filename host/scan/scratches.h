// Scratches, hairs and thin strokes of a pen that run through print and hold its letters together.
#pragma once

#include "host/image/image.h"

namespace zenk {

// Takes them out of a 1-bit image, where letters are left. Rules stay. False without memory.
bool remove_scratches(CImage& bw, i32 resolution);

}  // namespace zenk
