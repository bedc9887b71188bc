// Joins small pieces with the lines that they belong to: punctuation, short marks, the last character of a word.
//
// As every merge: the number of joins; what is absorbed stays in the set, marked.
#pragma once

#include "Engine/pparse/text_lines/text_line_records.h"

namespace zenk {

i32 merge_misc_chars(CL_SET& set);             // a mark joins the line on its left
i32 merge_after_misc_chars(CL_SET& set);       // a line goes on behind a small last character
i32 merge_small_lines(CL_SET& set, i32 size);  // lines at most that high or wide, in pixels, join their nearest

}  // namespace zenk
