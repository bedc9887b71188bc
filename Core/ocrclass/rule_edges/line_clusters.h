// Gathers edge segments into lines, and joins and parts lines.
//
// A line's ends, box, length, fill and offset follow its segments in all of these, except where they say otherwise.
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/rule_edges/line_segments.h"

namespace zenk {

// Appends the lines that the segments of one direction form, sorted by offset. Segments at about the same offset are
// one line, also where it drifts; it is parted at gaps wider than half an inch.
void cluster_line_segments(DIRECTION d, f64 tolerance, const std::vector<EDGE_SEGMENT>& segments, i32 resolution,
                           LINE_LIST& lines);
i32 compare_line_offset(const LINE_SEGMENT& a, const LINE_SEGMENT& b);

// Takes the ends, the box, the length, the fill and the offset from the line's segments, of which it needs one.
void line_measure(LINE_SEGMENT& line);
// Sets the length to the sum of the segments' ways along the direction; those that run back count against it.
void line_signed_length(LINE_SEGMENT& line);
// Costs O(1) for one behind all others.
void line_add_edge_segment(LINE_SEGMENT& line, const EDGE_SEGMENT& segment);
// Never takes out the only one.
void line_drop_edge_segment(LINE_SEGMENT& line, std::size_t index);
void drop_empty_edge_segments(LINE_SEGMENT& line);  // those that start where they end
// Parts the line ahead of a segment that is not its first, and returns the line behind the cut.
std::unique_ptr<LINE_SEGMENT> split_line_at(LINE_SEGMENT& line, std::size_t index);

}  // namespace zenk
