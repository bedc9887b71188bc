// Pictures of characters, lines and blocks. Each draws in page coordinates, whichever way its set runs, and both sets
// of a region draw into the view of one title.
#pragma once

#include "Engine/pparse/text_lines/text_line_records.h"

namespace zenk {

// Boxes with their size units; with switch value 2 also the levels of the text. A pass that has joined lines calls it
// at its end.
void show_clump_lines(const char* title, const CL_SET& set);
void show_clump_lines_both(const char* title, const CL_SET& page, const CL_SET& turned);

// Boxes with line size, line height and line gap; with switch value 2 also the lines, with 4 the characters.
void show_clump_blocks(const char* title, const CL_SET& set);
void show_clump_blocks_both(const char* title, const CL_SET& page, const CL_SET& turned);
// Only when a vertical block lies on a horizontal one.
void show_block_overlaps(const CL_SET& page, const CL_SET& turned);

void show_clump_chars(const CL_SET& set);  // characters of several clumps stand out
void show_clump_chars_both(const CL_SET& page, const CL_SET& turned);

}  // namespace zenk
