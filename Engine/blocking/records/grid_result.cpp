/*
 * Tests the left and right margins against a gap, taking each margin's x at the gap's upper row.
 */
#include "Engine/blocking/records/grid_result.h"

#include <algorithm>

namespace zenk {

bool gap_crosses_grid_rule(const GRID_RESULT_LISTS& found, i32 x_from, i32 x_to, f64 top, f64 bottom) {
  for (const ALIGNMENT_KIND kind : {LEFT_MARGINS, RIGHT_MARGINS})
    for (const LSQ_ROW* margin : found[kind]) {
      const f64 x = margin->slope * top + margin->offset;
      // Ordered offsets and one common slope put later margins further right.
      if (x > x_to) break;
      if (x >= x_from && std::min<f64>(margin->end, bottom) > std::max<f64>(margin->start, top)) return true;
    }
  return false;
}

}  // namespace zenk
