// What the search for lines keeps while it works on one image, and tests on outlines that come before it.
#pragma once

#include <functional>
#include <vector>

#include "Core/ocrclass/rule_edges/line_habits.h"
#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/image/image.h"

namespace zenk {

struct POLY_STEP;

// How edges slope in each band of 32 rows (dy / dx), or of 32 columns (dx / dy).
struct SKEW_TABLE {
  static constexpr i32 BAND = 32;
  struct VOTES {
    f32 slopes = 0, weight = 0;  // sum of weighted slopes
  };
  std::vector<VOTES> bands;  // one more than the image has

  explicit SKEW_TABLE(i32 extent) : bands(static_cast<std::size_t>((extent + BAND - 1) / BAND + 1)) {}
  // Of the band at that row or column, or of the nearest one; 0 where nothing was found.
  f32 slope_at(f32 place) const;
};

// Draws a line over the page, in the debug view of that title.
enum class LINE_MARK : u8 { FIRST_EDGE, SECOND_EDGE, CHANGED, REFUSED };
using DRAW_LINE = std::function<void(const char* title, I2COORD from, I2COORD to, LINE_MARK mark)>;

// One for each call of line removal. The skew is that of the outline that was searched last.
struct LINE_WORK_RECORD {
  const PIXELS& image;
  SKEW_TABLE row_skew, column_skew;
  f64 row_tolerance;      // how far an edge may wander along a row
  f64 cluster_tolerance;  // how far the edges of one line may lie apart
  i32 long_run;           // pixels; no line is without an edge that runs straight for so long; 0: any may be
  f32 thickest_line;      // pixels; what is thicker is a band or a panel
  LINE_HABITS row_habits, column_habits;
  DRAW_LINE draw;  // empty: nothing is shown

  explicit LINE_WORK_RECORD(const PIXELS& work_image);
  const SKEW_TABLE& skew(bool rows) const { return rows ? row_skew : column_skew; }
};
inline i32 work_image_resolution(const LINE_WORK_RECORD& work) { return work.image.x_resolution(); }
inline i32 work_image_y_resolution(const LINE_WORK_RECORD& work) { return work.image.y_resolution(); }

struct SEGMENT_PARAMS {
  f64 partner_factor = 14.5;  // a line is that much longer than its stroke is thick
  i32 line_width = 0;         // least length of a line, pixels; 0: from the resolution
};

// Whether the holes of an outline are those of a table or form, not of letters. `sides` is the number of sides that
// outline_is_rectangular found on the outline.
bool hole_pattern_test(const LINE_WORK_RECORD& work, const POLY_STEP& outline, int sides);
// A low, wide outline with its fullest row in the lower two thirds: a word on its underline.
bool touchchar_size_test(const LINE_WORK_RECORD& work, const POLY_STEP& outline);

// A point inside the ink of an outline, on its middle row.
I2COORD outline_centre_point(const POLY_STEP& outline);

}  // namespace zenk
