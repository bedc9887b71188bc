/*
 * Shortens a list of stacked rectangles in place, averaging the sides of neighbours of similar
 * width.
 */
#include "Engine/pcon/rectangles/rectangle_rows.h"

#include <algorithm>
#include <cstdlib>

namespace zenk {

void merge_rect_rows(std::vector<tagRECT>& rows, i32 tolerance) {
  if (rows.size() < 2) return;
  tolerance = std::max(tolerance, 4);
  std::size_t last = 0;
  i32 first_width = std::abs(rows[0].width());
  for (std::size_t i = 1; i < rows.size(); ++i) {
    tagRECT& kept = rows[last];
    const tagRECT row = rows[i];
    // With left sides at 0 and tolerance 4, widths 100, 103, 104, 105, 106 and 107 average to 105;
    // 108 is then 8 from the first and starts anew.
    if (std::abs(kept.width() - row.width()) < tolerance && std::abs(first_width - row.width()) < 2 * tolerance) {
      kept = {(kept.left + row.left) / 2, kept.top, (kept.right + row.right) / 2, row.bottom};
    } else {
      rows[++last] = row;
      first_width = row.width();
    }
  }
  rows.resize(last + 1);
}

}  // namespace zenk
