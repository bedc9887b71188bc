// Which areas of one colour are rectangles: frames, boxes, coloured bands.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "host/image/image.h"

namespace zenk {

struct POLY_VECT;

// Whether the polygon runs close to the sides of its box nearly all the way around. What reaches into the box, letters
// that touch its edge, may be cut off: `trimmed` then has the vertices that are left.
bool is_color_rectangle(const POLY_VECT& polygon, std::vector<I2COORD>& trimmed);
// Marks the rectangles of a tree of positive areas, trims them, and takes their outlines out of `edges` (or null).
void find_color_rectangles(const POLY_LIST& tree, CImage* edges);

}  // namespace zenk
