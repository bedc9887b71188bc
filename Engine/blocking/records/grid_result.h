// What the line grid tells about a page's columns, for those who make its text lines.
#pragma once

#include <array>

#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/letters/fitted_row.h"

namespace zenk {

enum ALIGNMENT_KIND {
  LEFT_MARGINS = 1,  // where text begins behind a wide gap
  RIGHT_MARGINS,     // where it ends ahead of one
  GAP_LINES,         // narrow gaps between letters, one below the other
  VERTICAL_BARS,     // a left and a right margin at one place
};

// Straight lines down the page, x = slope * y + offset, in the order of their offsets. All have one slope.
struct GRID_RESULT_LISTS {
  std::array<OWNED_DLIST<LSQ_ROW>, 5> lists;  // by ALIGNMENT_KIND; the first stays empty
  f64 slope = 0;                              // dx / dy
  f64 pitch = 0;                              // of the gap lines, in pixels; 0 none

  OWNED_DLIST<LSQ_ROW>& operator[](int kind) { return lists[static_cast<std::size_t>(kind)]; }
  const OWNED_DLIST<LSQ_ROW>& operator[](int kind) const { return lists[static_cast<std::size_t>(kind)]; }
};

// Whether one of the margins stands between the two x, on some of these rows.
bool gap_crosses_grid_rule(const GRID_RESULT_LISTS& found, i32 x_from, i32 x_to, f64 top, f64 bottom);

}  // namespace zenk
