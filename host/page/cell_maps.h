// Maps of a page: 8-bit images of a pixel a cell. What lies around each cell takes its place. Private to host/.
#pragma once

#include "host/image/image.h"

namespace zenk {

// The darkest of a cell and the eight around it.
void take_darkest_around(CImage& map);
// The brightest cell of the map, when with each step away a 200th of it is lost.
void take_brightest_around(CImage& map);

// The darker cells of two maps of one size.
void take_darker(CImage& map, const CImage& other);
// The brightest of each 2 x 2 cells; what is left over at the right and the lower edge is dropped.
bool halve_to_brightest(const CImage& map, CImage& out);

}  // namespace zenk
