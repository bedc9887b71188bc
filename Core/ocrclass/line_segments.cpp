/*
 * Gives find_line_segments an empty body, so calling it changes no argument.
 */
#include "Core/ocrclass/line_segments.h"

#include "Core/ocrclass/line_work_record.h"

namespace zenk {

void find_line_segments(LINE_WORK_RECORD&, POLY_STEP&, i32, LINE_LISTS&, LINE_LISTS*, const SEGMENT_PARAMS*) {}

}  // namespace zenk
