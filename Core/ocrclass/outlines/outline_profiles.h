// One outline looked at row by row and column by column, its nearest points, and tests for box shapes.
//
// Profiles hold one value for each row from `lo` on (or each column of a box); points outside them are passed over.
// Where a profile is widened, its caller has filled it first.
#pragma once

#include <array>
#include <span>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_STEP;

// Widen the box by the outline's part inside a stripe, and set the box's other axis to the stripe. The second also
// counts ink that reaches across x = a or x = b, between which it looks.
void outline_y_extent_in_xrange(const POLY_STEP& outline, i32 x_lo, i32 x_hi, I2BOX& box);
void outline_x_extent_in_yband(const POLY_STEP& outline, i32 y_lo, i32 y_hi, I2BOX& box, i32 a, i32 b);

// Widen the profile of rows lo, lo + 1 ... by the outline's points.
void outline_row_min_x(const POLY_STEP& outline, i32 lo, std::span<i32> profile);
void outline_row_max_x(const POLY_STEP& outline, i32 lo, std::span<i32> profile);

// For each column of the box: the first upper and the last lower edge inside it, the lowest lower edge above it and the
// highest upper edge below it. Fills all four, each as long as the box is wide; 2147483647 and -2147483648 where there
// is none.
void outline_column_edges(const POLY_STEP& outline, const I2BOX& box, std::span<i32> upper, std::span<i32> lower,
                          std::span<i32> above, std::span<i32> below);

// Add the filled width of each row; holes subtract.
void outline_row_ink(const POLY_STEP& outline, i32 lo, bool with_descendants, std::span<i32> profile);
// The same, clipped to the box; children down to `depth` levels (255: all) take part.
void outline_row_fill_widths(const POLY_STEP& outline, const I2BOX& box, int depth, std::span<i32> profile);

struct NEAREST_POINTS {
  i32 distance2 = 2147483647;  // squared; this value when an outline has no steps
  I2COORD a, b;
};
// The outline's first point at the smallest distance, as `a`.
NEAREST_POINTS outline_nearest_point(const POLY_STEP& outline, I2COORD point);
// The first pair at the smallest distance, by a's points, then by b's. Looks at few of the pairs.
NEAREST_POINTS outline_nearest_points(const POLY_STEP& a, const POLY_STEP& b);

// Narrows [lo, hi] at the point's column to what lies between the outline's points above and below it.
void outline_column_bounds(const POLY_STEP& outline, I2COORD point, i32& lo, i32& hi);

// True when nearly all points lie along the four sides of the box, within the margins. `sides` takes the number of
// sides that the outline covers.
bool outline_is_rectangular(const POLY_STEP& outline, I2COORD margins, int* sides = nullptr);
bool outline_is_rounded_frame(const POLY_STEP& outline);  // a large frame whose corners are cut
// Top left, bottom left, bottom right, top right: the extremes along the diagonals.
std::array<I2COORD, 4> outline_diagonal_extremes(const POLY_STEP& outline);

}  // namespace zenk
