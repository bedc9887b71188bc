// Tidies the two edges of a stroke before it is cut out, so that their segments follow the outline exactly.
//
// The passes run in the order in which they stand here, each on the line and on its partner. A line may lose all its
// segments; every pass accepts that, and so must who calls them. From the first pass on, the end of a segment that runs
// over its chain's start has an index beyond the step count.
#pragma once

#include "Core/ocrclass/rule_edges/line_segments.h"
#include "Core/ocrclass/rule_edges/line_work_record.h"

namespace zenk {

// Drops segments that lie beyond the other edge: letters may have such close to a thin line. Both edges have their
// segments in order along the line.
void drop_segments_across(LINE_SEGMENT& line);
// Drops segments that stand off, moves ends onto the corners of the outline, finds what lies in the gaps, and joins
// neighbours. Sets the line's length and `own`.
void sort_join_segments(const LINE_WORK_RECORD& work, LINE_SEGMENT& line, const POLY_STEP& outline);
// Cuts back segments that overlap along the line.
void segment_cross_pass(const LINE_WORK_RECORD& work, LINE_SEGMENT& line);
// Lets the line start where its partner ends, unless a character hides the rest of one of them.
void segment_pair_pass(const LINE_WORK_RECORD& work, LINE_SEGMENT& line);
// Moves the partner's segments into the line, in the order of the outlines and along each chain, without overlaps. Each
// keeps the edge that it is of as its `line`; the partner is left without segments.
void split_segment_lists(LINE_SEGMENT& line);

// The ends of a segment on its outline. They move to a point that lies so many steps farther along the chain.
OUTLINE_WALKER segment_start(const EDGE_SEGMENT& segment);
OUTLINE_WALKER segment_end(const EDGE_SEGMENT& segment);
void set_segment_start(EDGE_SEGMENT& segment, const OUTLINE_WALKER& at, i32 steps);
void set_segment_end(EDGE_SEGMENT& segment, const OUTLINE_WALKER& at, i32 steps);

}  // namespace zenk
