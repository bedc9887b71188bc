// Joins the pieces of text lines.
//
// A cycle of passes runs until one of them changes nothing. Each pass sees what the one before has joined, in the order
// in which process_lines lists them. All of them return the number of their joins. What they absorb stays in the set,
// marked, and no search finds it; sort_lines_by_bottom releases it.
#pragma once

#include "Engine/pparse/text_lines/text_line_records.h"

namespace zenk {

void process_lines(CL_SET& set);

i32 merge_contained_lines(CL_SET& set);  // lines inside the box of another one
i32 merge_abutting_lines(CL_SET& set);   // lines of one height that touch end to end

}  // namespace zenk
