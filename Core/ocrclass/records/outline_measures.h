// Measurements of one outline: extents along a slanted direction, robust top and bottom, widths, areas and centres.
//
// For a direction d, the cross value of a point is x * d.y - y * d.x (its place across d), the dot value
// x * d.x + y * d.y (its place along d). Every measure walks the outline at most once.
#pragma once

#include <span>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_STEP;

struct EXTENT {
  i32 lo = 2147483647, hi = -2147483647;
};
// Smallest and largest cross value of all points (of the start alone without steps), or of those on the rows y_lo to
// y_hi. The second is empty when there is none.
EXTENT outline_project_extent(const POLY_STEP& outline, I2COORD direction);
EXTENT outline_project_extent_rows(const POLY_STEP& outline, I2COORD direction, i32 y_lo, i32 y_hi);

// Widens `lo` and `hi` by the dot value of each point. Its bucket is (base - cross + d.x / 2) / d.x, truncated and held
// within the arrays; d.x must not be 0.
void outline_slanted_profile(const POLY_STEP& outline, I2COORD direction, i32 base, std::span<i32> lo,
                             std::span<i32> hi);

struct UPPER_CORNERS {
  I2COORD left, right;  // the first points with the largest -2x - y and 2x - y
};
UPPER_CORNERS outline_upper_corners(const POLY_STEP& outline);

// The row of the upper (lower) half with most horizontal steps when it holds a fifth of the width, else the box's edge:
// pixels that stick out of a flat top do not count.
i16 outline_robust_top(const POLY_STEP& outline);
i16 outline_robust_bottom(const POLY_STEP& outline);

f64 outline_mean_x(const POLY_STEP& outline);  // of all points; the box's centre without steps

// The outermost points above and below a row; points on the row count for both.
struct ROW_EXTREMES {
  I2COORD right_above, left_above, right_below, left_below;
};
// Widens the extremes. Of points with equal x the upper one wins, below the row the lower one when `low_ties` is set.
void outline_extremes_about_row(const POLY_STEP& outline, i32 row, ROW_EXTREMES& extremes, bool low_ties);

// Interior width on one row of the box, which lies at (y1 a + y0 b) / (a + b): 1, 2 measures a third from the top, 2, 1
// a third from the bottom. Children do not count.
i32 outline_row_run_width(const POLY_STEP& outline, const I2BOX& box, i32 a, i32 b);

i32 outline_area_in_box(const POLY_STEP& outline, const I2BOX& box);  // signed; without children
// Steps with both ends in the box, edges included.
i32 outline_points_in_box(const POLY_STEP& outline, const I2BOX& box);

// Length of the part of the segment p1-p2 that lies inside the outline: negative for ink, positive for a hole, so that
// the sum over a tree leaves out its holes. A segment along an edge does not lie inside.
f32 outline_segment_score(const POLY_STEP& outline, I2COORD p1, I2COORD p2);

// Centre of gravity of the interior, with the flag without the chain-coded children; the box's centre without area.
F4COORD outline_moments(const POLY_STEP& outline, bool with_children);

}  // namespace zenk
