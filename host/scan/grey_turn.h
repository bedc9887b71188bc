// Turns grey images by small angles, and sets their lines of text straight. Private to host/.
#pragma once

#include "host/image/image.h"
#include "host/image/text_bend.h"

namespace zenk {

// Puts a margin around an 8-bit image, on either side of it, and turns it clockwise about its middle. The margin and
// what comes in from outside get that grey. Lines that bend are straightened first: the bend is that of the image
// without its margin. Each pixel is mixed of the four that it lies on, to sixteenths of a pixel.
// False without memory.
bool turn_grey(CImage image, tagSIZE margin, f32 radians, const TEXT_BEND& bend, u8 outside, CImage& out);

}  // namespace zenk
