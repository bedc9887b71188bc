// Tidies the two edges of a stroke before it is cut out, so that their segments follow the outline exactly.
//
// The passes run in the order in which they stand here, each on the line and on its partner. A line may lose all its
// segments; every pass accepts that, and so must who calls them.
#pragma once

#include "Core/ocrclass/line_segments.h"
#include "Core/ocrclass/line_work_record.h"

namespace zenk {

// Drops segments that stand off, moves ends onto the corners of the outline, finds what lies in the gaps, and joins
// neighbours. Sets the line's length and `own`.
void sort_join_segments(const LINE_WORK_RECORD& work, LINE_SEGMENT& line, const POLY_STEP& outline);
// Cuts back segments that overlap along the line.
void segment_cross_pass(const LINE_WORK_RECORD& work, LINE_SEGMENT& line);
// Lets the line start where its partner ends.
void segment_pair_pass(LINE_SEGMENT& line);
// Moves the partner's segments into the line, in the order of the outlines and along each chain, without overlaps. Each
// keeps the edge that it is of as its `line`; the partner is left without segments.
void split_segment_lists(LINE_SEGMENT& line);

// By outline, then along its chain.
constexpr i32 segment_outline_order(const EDGE_SEGMENT& a, const EDGE_SEGMENT& b) {
  return a.outline_number != b.outline_number ? a.outline_number - b.outline_number
         : a.start_index != b.start_index     ? a.start_index - b.start_index
                                              : a.end_index - b.end_index;
}

}  // namespace zenk
