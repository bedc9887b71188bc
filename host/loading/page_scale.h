// Doubles and halves page images without harm to their letters. Private to host/.
//
// Points keep their place: (x, y) of the source, counted from its corner, is (2x, 2y) or (x/2, y/2) of the result.
#pragma once

#include "host/image/image.h"
#include "host/image/leptonica_bridge.h"

namespace zenk {

// Twice as large; depth 1 or 32. Null without memory.
PixPtr enlarged_twice(PIX* source);
// The same for a grey image. False without memory.
bool enlarge_grey(const CImage& source, CImage& out);
// A 1-bit image half as large. Null without memory.
PixPtr reduced_bits(PIX* source);

}  // namespace zenk
