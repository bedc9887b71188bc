// Print of a matrix printer whose dots stand apart: each letter is a dozen specks, which pass for a tint, or for dust.
#pragma once

#include "host/image/image.h"

namespace zenk {

// Joins the dots of each letter to strokes when a 1-bit page is printed so, and returns whether it is. Looks at every
// piece of ink: to be asked only where there are as many dots as in a tint.
bool join_printed_dots(CImage& image, i32 resolution);

}  // namespace zenk
