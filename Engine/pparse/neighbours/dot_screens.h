// Dot screens: where a picture is printed, or was dithered by the scanner, as a field of dots.
//
// Dots have edges as clear as letters and stand in rows like them. What tells them apart is that they stand as close in
// every direction, and that there are far more of them than letters have dots and holes.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "host/image/image.h"

namespace zenk {

// In the map: the cell lies in a screen and holds dots, or a dot beside it may reach into it.
inline constexpr u8 DOTS_HERE = 2, DOTS_BESIDE = 1;

// A map of the page like the noise map that a host gives, a byte for each cell. Empty when the page has no screens.
CImage find_dot_screens(const POLY_LIST& tree, i32 width, i32 height, i32 resolution);

}  // namespace zenk
