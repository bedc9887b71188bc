// Where points and segments lie with respect to a polygon.
//
// Winding values as in outline_nesting.h: 0 outside, ON_OUTLINE, else inside (+1 in a polygon of positive area).
#pragma once

#include <span>

#include "Core/ocrclass/outlines/outline_nesting.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_VECT;

i32 vect_point_inside(const POLY_VECT& polygon, I2COORD point);
// Fills the results of all probes and may reorder them; each gets exactly the value of vect_point_inside.
void vect_points_winding(const POLY_VECT& polygon, std::span<NEST_PROBE> probes);

bool vect_inside_vect(const POLY_VECT& a, const POLY_VECT& b);  // a lies inside b, edges may touch
// True when the segment crosses the outline strictly between p and q.
bool vect_segment_crosses(const POLY_VECT& polygon, I2COORD p, I2COORD q);

}  // namespace zenk
