// Tells the edges of lines from rows of letters that happen to stand straight.
#pragma once

#include "Core/ocrclass/line_segments.h"
#include "Core/ocrclass/line_work_record.h"

namespace zenk {

// Sets `keep`, `own` and `fill` of every line: it must be longer than `segment_width` and well filled, and no outline
// may bulge out of it towards its ink. A refused line with a long segment is tried again as that segment alone; what
// follows becomes a line of its own.
void classify_lines(const LINE_WORK_RECORD& work, const POLY_STEP& outline, i32 segment_width, LINE_LIST& lines);

// Drops the short segment at a line's end that is set off like a hook, as rounded corners and serifs make them.
void trim_line_end_hooks(LINE_LIST& lines);

// Clears `keep`; `reason` is shown in the debug view.
void reject_line(const LINE_WORK_RECORD& work, LINE_SEGMENT& line, const char* reason);

}  // namespace zenk
