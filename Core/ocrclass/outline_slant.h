// How far a letter shape leans, measured on one outline.
//
// A measure gives vectors from a lower point to an upper one, so dy <= 0 and dx > 0 for a lean to the right. Vectors
// that lean more than 1 in 2.25 do not count.
#pragma once

#include <optional>

#include "host/geometry.h"
#include "host/types.h"

namespace zenk {

struct POLY_STEP;

// Vectors times ten times their weight, summed over outlines and methods.
struct SLANT_SUM {
  i32 dx = 0, dy = 0, weight = 0;
};

// Ten times the vector between the centroids of lower and upper half; (0, 0) when it leans too far or a half is empty.
I2COORD outline_halves_slant(const POLY_STEP& outline);
// Adds the strokes that run straight between two rows, which lie one `divisor`th from a and from b (a above b).
void outline_stroke_slant(const POLY_STEP& outline, i32 a, i32 b, i32 divisor, SLANT_SUM& sum);
// Adds point pairs of the left or right side of a curved shape that stands between top and bottom.
void outline_curved_side_slant(const POLY_STEP& outline, i32 top, i32 bottom, bool left, SLANT_SUM& sum);

// The lean between two bands of rows, which lie at the fractions `upper` and `lower` from the bottom.
struct BAND_SLANT {
  i32 top = 0, bottom = 0;
  i32 ratio_limit = 8;  // steeper shapes count as upright
  int mode = 0;         // 1 both sides, 2 left stroke, 3 right stroke, 4 mean of the two
  f32 upper = 0.75f, lower = 0.25f;
  bool long_runs = false;  // a long vertical run means upright
};
// (dx, dy), (0, 1) for upright; nothing when no point lies beside the two rows, or for mode 0.
std::optional<I2COORD> outline_band_slant(const POLY_STEP& outline, const BAND_SLANT& how);

}  // namespace zenk
