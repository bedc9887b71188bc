// Pairs the two edges of each stroke, and drops what has no other edge or is a row of letters.
#pragma once

#include "Core/ocrclass/rule_edges/line_segments.h"
#include "Core/ocrclass/rule_edges/line_work_record.h"

namespace zenk {

struct PARTNER_LIMITS {
  f64 factor;    // a line must be that much longer than its stroke is thick,
  i32 gap;       // or longer than this
  i32 overhang;  // an edge that reaches farther beyond the other one is parted there
  f32 thickest;  // pixels between the edges of a stroke
};

// Both lists are sorted by offset, those of `upper` are the upper or left edges of their strokes. Afterwards the lines
// with `keep` are partners, all others have none; both edges of a stroke end at about the same place, and strokes are
// parted where they are broken.
void pair_line_edges(const LINE_WORK_RECORD& work, const POLY_STEP& outline, const PARTNER_LIMITS& limits,
                     LINE_LIST& upper, LINE_LIST& lower);

// Clears `keep` of thick horizontal pairs of which one edge is a row of many small outlines.
void reject_fragmented_pairs(LINE_LIST& lines);
// Clears `keep` of horizontal pairs whose upper edge is made of short pieces as wide apart as letters of their height.
void regular_pitch_pairs(LINE_LIST& lines);

}  // namespace zenk
