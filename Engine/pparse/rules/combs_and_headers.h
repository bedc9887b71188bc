// Two shapes of forms: combs, whose teeth are lines and no letters, and tables with a shaded header.
#pragma once

#include <optional>

#include "Engine/pparse/rules/line_scan.h"

namespace zenk {

// Marks the teeth among the pieces (POLY2_COMB_TOOTH). `found` is the number of rule lines that were cut out.
void detect_combs(const LineScan& scan, const POLY_STEP& outline, bool rectangular, i32 found,
                  const DLIST<ZONE_PART>& rule_lines, DLIST<POLY_BASE>& pieces);

struct HeaderEdge {
  i32 y_left, y_right;
};
// The lower edge of a table's shaded header, from the outline's lines.
std::optional<HeaderEdge> detect_table_type1(const LineScan& scan, const POLY_STEP& outline, const LINE_LISTS& kept,
                                             const LINE_LISTS& others);
// Appends the outlines of the ink above and below that edge.
void split_outline_at_line(const POLY_STEP& outline, const HeaderEdge& edge, POLY_LIST& upper, POLY_LIST& lower);

}  // namespace zenk
