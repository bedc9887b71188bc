// How far the text around a line reaches, and the last merges, which go by it.
//
// A line is judged together with the ones right above and below: pieces of a row join across a word gap, but not across
// the gap between columns.
#pragma once

#include "Engine/pparse/text_lines/text_line_records.h"

namespace zenk {

void link_line_neighbours(CL_SET& set);  // left_link and right_link: neighbours of the same size in the same row
void calc_3lines(CL_SET& set);           // these, and the extents
// Both return the number of joins; the set is sorted and without merged lines before and after.
i32 merge_3lines(CL_SET& set);   // lines with their right neighbours, as far as the extent goes
i32 merge_bullets(CL_SET& set);  // the bullets of a list with its text

}  // namespace zenk
