// Closes the outlines that a rule line leaves when it is cut out along its two edges: that of the line itself, and
// those of the characters that touched it.
//
// One edge runs with the line's direction, ink on its left, the other one comes back; the ends on each stand in a list
// of their own. The new outlines have no chop points.
#pragma once

#include "Core/ocrclass/segment_closing.h"
#include "host/geometry.h"
#include "host/types.h"

namespace zenk {

// Closes what was cut off along the edges into the outline of the line itself. False when that makes no line: the ends
// do not fit each other, or it would bridge paper.
bool close_segment_pairs(SEGMENT_LIST& forward, SEGMENT_LIST& backward, const POLY_STEP& outline, POLY_LIST& out);

struct SEGMENT_LIMITS {
  f32 least_width = 2, least_height = 2;  // smaller outlines are specks
  f32 reach = 20;                         // how far a stroke may move along the line while it crosses it
  I2COORD page{32767, 32767};             // outlines must lie within
};
// Closes what is left on both sides. A stroke that crosses the line is joined again through it. Outlines inside others
// become their children.
void segments_to_outlines(SEGMENT_LIST& forward, SEGMENT_LIST& backward, const SEGMENT_LIMITS& limits,
                          POLY_BASE* parent, POLY_LIST& out);

}  // namespace zenk
