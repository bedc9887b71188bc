// Enlarges and halves page images without harm to their letters. Private to host/.
//
// Points keep their place: (x, y) of the source, counted from its corner, is (x/2, y/2) of one half as large.
#pragma once

#include "host/image/image.h"
#include "host/image/leptonica_bridge.h"

namespace zenk {

// A grey image at a larger size. False without memory.
bool enlarge_grey(const CImage& source, tagSIZE size, CImage& out);
// A 1-bit image half as large. Null without memory.
PixPtr reduced_bits(PIX* source);

}  // namespace zenk
