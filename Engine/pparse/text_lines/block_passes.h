// Passes over blocks for what does not look like a paragraph: last lines, headings, small pieces and dirt.
//
// Those that return a number count their joins. What they absorb stays in the set, marked, until compact_blocks.
#pragma once

#include "Engine/pparse/text_lines/text_line_records.h"

namespace zenk {

i32 merge_justified_last_lines(CL_SET& set);  // the short last line of a paragraph
void merge_row_blocks(CL_SET& set);           // the words of a tall heading
i32 merge_small_block_rows(CL_SET& set);      // single lines side by side
i32 absorb_small_blocks_inside(CL_SET& set);  // dots and accents inside a larger block

// These take dirt off a page image: its clumps end, and their outlines belong to none any more.
void trim_block_margins(CL_SET& set);  // one or two characters that stick out of a straight margin
void drop_flat_blocks(CL_SET& set);    // what is no higher than a thin rule

// About the number of characters in a block; more for broken and intricate ones.
f32 block_complexity(const CL_BLOCK& block);

}  // namespace zenk
