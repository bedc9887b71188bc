// Closes the outlines that a rule line leaves when it is cut out along its two edges: that of the line itself, and
// those of the characters that touched it. The new outlines have no chop points.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "Core/ocrclass/outlines/segment_closing.h"
#include "Core/ocrclass/rule_edges/line_segments.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

// Where the two edges run where letters hide them, by LINE_STROKE::forward; null: straight on.
using EDGE_COURSES = std::array<const EDGE_COURSE*, 2>;

// Joins the segments of both edges, in their order around the line, to the outline of the line itself. False when that
// makes no line: it would bridge paper.
bool close_segment_pairs(std::span<const EDGE_SEGMENT* const> edges, LINE_INK& ink, POLY_BASE* parent, POLY_LIST& out,
                         const EDGE_COURSES& courses = {});

// Ink that joins the line on one of its edges, between two pieces of that edge: the ends of outline there, in the order
// of their place along the line (OUTLINE_SEGMENT::key). The first is missing at the line's start, the second at its
// end, and both where the outline runs on along the line.
struct LINE_STROKE {
  OUTLINE_SEGMENT *begin = nullptr, *end = nullptr;
  bool forward = true;
};

struct SEGMENT_LIMITS {
  f32 least_width = 1, least_height = 1;  // smaller outlines are specks
  f32 reach = 20;                         // how far a stroke may move along the line while it crosses it
  I2COORD page{32767, 32767};             // outlines must lie within
};
// Closes what is left on both sides, given all strokes of both edges. A stroke that crosses the line is joined again
// through it. Pieces that end on another line become outlines with the last line that they touch. The outlines stand
// side by side, holes as well. Every end is taken out of `ends` and deleted.
void segments_to_outlines(std::vector<LINE_STROKE> strokes, SEGMENT_LIST& ends, const SEGMENT_LIMITS& limits,
                          POLY_BASE* parent, POLY_LIST& out, const EDGE_COURSES& courses = {});

}  // namespace zenk
