// Gathers edge segments into lines, and joins and parts lines.
//
// A line's ends, box, length, fill and offset follow its segments in all of these, except where they say otherwise.
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/line_segments.h"

namespace zenk {

// Makes lines of the segments, and leaves none of them. Then joins lines that lie on one straight line, and parts them
// at wide gaps. The list comes back sorted by offset.
void cluster_line_segments(DIRECTION d, f64 tolerance, std::vector<EDGE_SEGMENT>& segments, LINE_LIST& lines,
                           i32 resolution);
i32 compare_line_offset(const LINE_SEGMENT& a, const LINE_SEGMENT& b);

// Takes the ends, the box, the length, the fill and the offset from the line's segments, of which it needs one.
void line_measure(LINE_SEGMENT& line);
// Sets the length to the sum of the segments' ways along the direction; those that run back count against it.
void line_signed_length(LINE_SEGMENT& line);
// Takes over all segments of the other line.
void merge_line_segments(LINE_SEGMENT& line, LINE_SEGMENT& other);
void line_add_edge_segment(LINE_SEGMENT& line, const EDGE_SEGMENT& segment);
// Never takes out the only one.
void line_drop_edge_segment(LINE_SEGMENT& line, std::size_t index);
void drop_empty_edge_segments(LINE_SEGMENT& line);  // those that start where they end
// Parts the line ahead of a segment that is not its first, and returns the line behind the cut.
std::unique_ptr<LINE_SEGMENT> split_line_at(LINE_SEGMENT& line, std::size_t index);

}  // namespace zenk
