// Dot screens: where a picture is printed, or was dithered by the scanner, as a field of dots.
//
// Dots have edges as clear as letters and stand in rows like them. What tells them apart is that they stand as close in
// every direction, and that there are far more of them than letters have dots and holes.
#pragma once

#include "Core/ocrclass/outline_node.h"
#include "host/image.h"

namespace zenk {

// A map of the page as page parse takes from the host, a byte for each cell: 1 inside a screen, else 0. Empty when the
// page has none.
CImage find_dot_screens(const POLY_LIST& tree, i32 width, i32 height, i32 resolution);

}  // namespace zenk
