// Joins what the gaps of a line have torn apart: accents with their line, the pieces of broken characters, and the
// words of justified paragraphs.
//
// As every merge: the number of joins; what is absorbed stays in the set, marked.
#pragma once

#include "Engine/pparse/text_lines/text_line_records.h"

namespace zenk {

i32 merge_accents(CL_SET& set);
// Three rows that begin and end together become three lines. The number of such rows of three.
i32 merge_justified_lines(CL_SET& set);
// Joins pieces inside lines of evenly wide characters. The characters that lose their clumps stay in the set, in no
// line.
void join_broken_chars(CL_SET& set);

}  // namespace zenk
