// Tells the edges of lines from rows of letters that happen to stand straight.
#pragma once

#include "Core/ocrclass/rule_edges/line_segments.h"
#include "Core/ocrclass/rule_edges/line_work_record.h"

namespace zenk {

// Leaves lines longer than `segment_width`, and sets what they tell. An outline may leave a line outwards, where
// something touches the stroke. Where it turns into the ink on both sides of a gap, the stroke is broken, and the line
// is parted; short edges that end so on both sides are those of letters and go. What is left with too wide gaps loses
// `keep`.
void classify_lines(const LINE_WORK_RECORD& work, const POLY_STEP& outline, i32 segment_width, LINE_LIST& lines);

// Drops the short segment at a line's end that is set off like a hook, as rounded corners and serifs make them.
void trim_line_end_hooks(LINE_LIST& lines);

// Clears `keep`; `reason` is shown in the debug view.
void reject_line(const LINE_WORK_RECORD& work, LINE_SEGMENT& line, const char* reason);

}  // namespace zenk
