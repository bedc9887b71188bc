// Steps that the merges of text lines share: closing an area over all lines that it cuts, and joining many at once.
#pragma once

#include <span>
#include <vector>

#include "Engine/pparse/text_lines/text_line_records.h"
#include "Engine/pparse/text_lines/text_line_views.h"
#include "host/base/threshold.h"

namespace zenk {

// Widens an area until no line lies across its edge. False as soon as it is larger than that, and unfinished.
bool close_over_lines(const CL_SET& set, I2BOX& area, i32 max_width, i32 max_height);
// Collects the lines in an area. False when one of them reaches out of it.
bool collect_lines_inside(const CL_SET& set, const I2BOX& area, std::vector<CL_LINE*>& inside);

// Gives a line all that others hold. As absorb_line for each, but it costs no more than to sort the characters once.
// The line itself may be among them.
void absorb_lines(CL_SET& set, CL_LINE& line, std::span<CL_LINE* const> others);
// The same, but the one that ends furthest down survives, so that the set stays sorted.
void join_lines(CL_SET& set, CL_LINE& line, std::span<CL_LINE* const> others);

// Runs a pass over the lines, and shows them when any have joined. `join(line)` returns whether it has joined anything.
// Returns the number of joins.
template <class JOIN>
i32 merge_lines(CL_SET& set, const char* pass, const INT_THRESHOLD& display, JOIN&& join) {
  const i32 joins = set.line_map.run(pass, join);
  if (joins > 0 && display) show_clump_lines(pass, set);
  return joins;
}
// Ends a pass that has gone through the lines by itself.
i32 end_merge(CL_SET& set, i32 joins, const INT_THRESHOLD& display, const char* title);

}  // namespace zenk
