// The outlines of a union of boxes.
#pragma once

#include <span>

#include "Core/ocrclass/records/outline_node.h"
#include "host/base/geometry.h"

namespace zenk {

// One rectilinear region for each connected edge of the union; boxes that touch along an edge join. Holes hang below
// the outline around them, islands below the hole, and what was closed inside an open bay below the outline that forms
// it. All run counter-clockwise, so every area is positive, also of holes. Outermost outlines come with the lowest
// first. Boxes without width or height do not count. O(n log n) and the size of the result.
POLY_LIST rect_union_outlines(std::span<const I2BOX> boxes);

}  // namespace zenk
