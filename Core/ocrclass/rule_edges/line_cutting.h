// Cuts lines out of an outline: into the outlines of the lines themselves, and those of the characters that are left.
//
// It works on lines after the passes of line_pair_passes.h: each holds the segments of both edges.
#pragma once

#include <memory>

#include "Core/ocrclass/outlines/segment_closing.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/rule_edges/line_segments.h"
#include "Core/ocrclass/rule_edges/line_work_record.h"

namespace zenk {

// Appends the outline of the stroke between the line and its partner. False when the edges do not close to one, or one
// of them has no segments. `ink` is that of the outline that is cut.
bool repair_underline(LINE_INK& ink, POLY_BASE* parent, LINE_SEGMENT& line, LINE_SEGMENT& partner, POLY_LIST& pieces);

// The record of a stroke with these pieces, or null when it is too thick or too steep for a rule line, or has none. The
// pieces become parts of a line (POLY_PART_OF_LINE, shape class) and stay in their list.
std::unique_ptr<ZONE_PART> make_line_outlines(const LINE_WORK_RECORD& work, const LINE_SEGMENT& line,
                                              const LINE_SEGMENT& partner, POLY_LIST& pieces);

// Cuts all lines of one direction, with their partners, out of the outline. `characters` gets the outlines of what is
// left around them, holes as well, side by side; the outline itself stays as it is, but its children with edges of
// lines move to `dead`.
void extract_non_ul_outlines(const LINE_WORK_RECORD& work, LINE_LIST& lines, POLY_STEP& outline, POLY_LIST& dead,
                             POLY_LIST& characters);

}  // namespace zenk
