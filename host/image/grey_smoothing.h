// Grey images without their noise. Private to host/.
#pragma once

#include "host/image/image.h"

namespace zenk {

// The 8-bit image with each pixel mixed of itself and the eight around it. What differs by more than `noise` greys
// counts little, so that edges stay sharp. False without memory.
bool smooth_grey(const CImage& source, f32 noise, CImage& out);
// Each pixel becomes a mean of itself, which counts most, and the eight around it, whatever they are like.
bool blur_grey(const CImage& source, CImage& out);

}  // namespace zenk
