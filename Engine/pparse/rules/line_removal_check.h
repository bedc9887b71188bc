// Cuts an outline along its lines of one orientation, and undoes that when the pieces do not fit the outline.
#pragma once

#include "Engine/pparse/rules/line_scan.h"

namespace zenk {

struct LineCut {
  bool vertical;                   // which lines are cut
  bool on_crossing_lines = false;  // the outline ends on lines across it: shorter ones count as well
};

// Returns the number of rule lines that were made. Then the outline is left without children, to be deleted; its parts
// are at the front of the lists of `parts`, characters that may hold more lines in `pieces`. With 0 the outline and all
// these lists are as before. `kept` are the outline's lines: pairs that are no rule lines, and on success all others of
// this orientation, move to the end of `collection`.
i32 check_line_removal_failure(LineScan& scan, const LineCut& cut, POLY_STEP& outline, LINE_LISTS& kept,
                               LINE_LISTS& collection, OutlineParts& parts, POLY_LIST& pieces);

}  // namespace zenk
