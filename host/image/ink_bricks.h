// Grows and wears the ink of 1-bit images by a rectangle, whose middle pixel is at half its width and height, rounded
// down. Outside of an image there is paper. Results are those of Leptonica, which adds up a copy of the image for each
// row and column of the rectangle; these double it until it is large enough, in a third of the time or less.
#pragma once

#include "host/image/leptonica_bridge.h"

namespace zenk {

PixPtr grow_ink(PIX* ink, i32 width, i32 height);
PixPtr wear_ink(PIX* ink, i32 width, i32 height);   // what is left where the whole rectangle fits
PixPtr open_ink(PIX* ink, i32 width, i32 height);   // worn, and grown again: what the rectangle gets to
PixPtr close_ink(PIX* ink, i32 width, i32 height);  // grown, and worn again, also beyond the edges

}  // namespace zenk
