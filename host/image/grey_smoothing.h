// Grey images without their noise. Private to host/.
#pragma once

#include "host/image/leptonica_bridge.h"

namespace zenk {

// The 8-bit image with each pixel mixed of itself and the eight around it. What differs by more than `noise` greys
// counts little, so that edges stay sharp. Null without memory.
PixPtr smoothed_grey(PIX* source, f32 noise);

}  // namespace zenk
