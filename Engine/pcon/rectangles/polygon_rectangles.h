// Polygons as axis-parallel rectangles that together cover them, the form in which zones reach the host.
#pragma once

#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_VECT;

// Bands from top to bottom, spans from left to right; equal spans of touching bands are one rectangle. A polygon of up
// to four vectors gives its box; a slanted edge counts with its outer end.
std::vector<tagRECT> polygon_rectangles(const POLY_VECT& polygon);

// The same for callers outside: an array to be released with free_shape_rects. 0 and null on failure.
int Poly2Shape(const POLY_VECT& polygon, tagRECT*& rects);
extern "C" [[gnu::visibility("default")]] void free_shape_rects(tagRECT* rects);  // exported as it is

}  // namespace zenk
