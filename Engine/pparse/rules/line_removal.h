// Takes rule lines, underlines and frames out of an outline tree and leaves the letters that touch them whole.
//
// Afterwards the outlines of lines carry POLY_PART_OF_LINE and, as their shape class, the kind of their line; records
// of the lines hang on the regions around them (rule_parts); cells, boxes and table frames are regions of their own;
// and the pieces of a letter that was cut stand where its outline stood.
#pragma once

#include "Engine/pparse/rules/line_scan.h"

namespace zenk {

// `outlines` are the children of one node, whose heights are set; they are set again afterwards. `lines` collects the
// straight edges that are found on the way. Everything behind `flags` may be null.
void analyse_lines(const PIXELS& image, POLY_LIST& outlines, u32 flags, LINE_LISTS* lines = nullptr,
                   const DLIST<ZONE_PART>* given_lines = nullptr, const SEGMENT_PARAMS* parameters = nullptr);

// --- For the steps of line removal ---

// Looks for lines in the outlines of a list and in what lies below them. Without a collection, what the outlines stand
// between does not count.
void analyse_outline_list(LineScan& scan, DLIST<POLY_BASE>& outlines, LineCollection* lines);

// At least 0 for an outline that looks like a line, negative for a compact one.
f64 line_score(const POLY_STEP& outline);
bool large_frame_outline(const POLY_STEP& outline, bool colour_page, f64 score);
// Whether a compact outline is an upright stroke between two lines: both its ends lie near corners of them.
bool ends_on_crossing_lines(const POLY_STEP& outline, f64 score, LineCollection* lines);

}  // namespace zenk
