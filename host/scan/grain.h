// The grain of a scan: pixels that differ from each other where nothing is printed. Cameras leave it in dim light, and
// scans whose contrast was raised; paper that was printed in grey dots looks alike. Private to host/.
#pragma once

#include "host/image/leptonica_bridge.h"

namespace zenk {

// The 8 or 32-bit image without its grain; null when that is too fine to pass for print.
PixPtr without_grain(PIX* source);

// Whether many single pixels of an 8-bit image are far darker or lighter than all around them; and the image without
// such pixels. Null without memory.
bool is_peppered(PIX* grey);
PixPtr without_pepper(PIX* grey);

// How many of the 4 x 4 cells of a 1-bit image are all ink or all paper.
f32 share_of_plain_cells(PIX* bits);

}  // namespace zenk
