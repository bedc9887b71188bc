// Polygons for regions from chain-coded outlines.
//
// Each sets `region` and returns its number of vectors; height, flags and colour come from the outline.
#pragma once

#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_STEP;
struct POLY_VECT;

// Vectors around the outside of the curve, from the outline's start back to it. Curves are cut into chords of about
// `length`; a straight run is one vector, however long.
std::vector<I2COORD> outline_polygon_approx(const POLY_STEP& outline, i32 length);

// The outline as it is, run by run, `scale` times larger: back from a reduced map to the page.
i32 region_outline_build(POLY_VECT& region, const POLY_STEP& outline, i32 scale);
// Four vectors when the outline is shaped like a box, else the approximation with chords of a * b.
i32 make_region_outline(POLY_VECT& region, const POLY_STEP& outline, u32 a, u32 b);

}  // namespace zenk
