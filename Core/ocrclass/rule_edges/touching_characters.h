// Repairs the edges of a stroke where characters touch or cross it, so that the cut follows the line and leaves their
// strokes whole.
//
// The edge that faces a character leaves the line where the character joins it; a stroke that crosses the line stands
// out as a bump on the far edge. Each side of the line is looked at once.
#pragma once

#include "Core/ocrclass/rule_edges/line_segments.h"
#include "Core/ocrclass/rule_edges/line_work_record.h"

namespace zenk {

// Moves, joins, parts and drops segments of the line and its partner; a pair that is no line loses all. The outline and
// the page stay as they are. Costs O(steps along the line).
void improve_touching_characters(LINE_WORK_RECORD& work, const POLY_STEP& outline, LINE_SEGMENT& line,
                                 LINE_SEGMENT& partner);

}  // namespace zenk
