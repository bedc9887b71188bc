// Turns grey images by small angles. Private to host/.
#pragma once

#include "host/image/leptonica_bridge.h"

namespace zenk {

// The 8-bit image turned clockwise about its middle; what comes in from outside gets that grey. Each pixel is mixed of
// the four that it lies on, to sixteenths of a pixel. Null without memory.
PixPtr turned_grey(PIX* source, f32 radians, u8 outside);

}  // namespace zenk
