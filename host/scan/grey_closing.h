// Grey images as they are when everything narrower than a window is filled with its surroundings. Private to host/.
#pragma once

#include "host/image/image.h"

namespace zenk {

// Fills what is darker than its surroundings and fits into no free window of that size (odd sides, in pixels): each
// pixel becomes the darkest of the brightest ones around it. The 8-bit image is replaced; nothing lies beyond its
// edges.
void close_grey(CImage& image, i32 width, i32 height);

}  // namespace zenk
