// Makes characters of clumps and puts them into lines, in one sweep from left to right.
//
// These lines are the first guess: process_lines joins the pieces.
#pragma once

#include "Engine/pparse/text_lines/text_line_records.h"

namespace zenk {

// Takes the text clumps out of the list and makes a character of each, in the set of its direction. Where both
// directions claim a spot, the larger character takes the smaller one's clumps.
void make_clump_chars(DLIST<CLUMP>& clumps, CL_SET& page, CL_SET& turned);
// Leaves the lines by their bottoms, and the line map to who needs it.
void build_lines(CL_SET& set);
// Gives back the clumps of lines that are hardly more than a speck.
void drop_tiny_lines(CL_SET& set, DLIST<CLUMP>& clumps);

}  // namespace zenk
