// Polygons cut into boxes, and freed of notches.
#pragma once

#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_VECT;

// Boxes between the rows of the vertices, top down. Exact when both sides run steadily from top to bottom; else their
// union is near the polygon.
std::vector<I2BOX> vect_to_slab_boxes(const POLY_VECT& polygon);
// Fills every rectangular notch of a rectilinear outline that opens up or down.
void region_outline_rectify(POLY_VECT& polygon);
// Removes `n` points of a ring from index `start` on, around its end as well.
void point_ring_remove(std::vector<I2COORD>& ring, i32 start, i32 n);

}  // namespace zenk
