// How far a letter shape leans, measured on one outline.
//
// A measure gives vectors from a lower point to an upper one, so dy <= 0, and dx > 0 for a lean to the right. Vectors
// that lean more than 1 in 2.25 do not count.
#pragma once

#include <optional>

#include "host/base/types.h"

namespace zenk {

struct POLY_STEP;

struct SLANT_VECTOR {
  i32 dx = 0, dy = 0;
  constexpr bool operator==(const SLANT_VECTOR&) const = default;
};
bool is_steep_enough(SLANT_VECTOR v);

// Vectors times ten times their weight, summed over outlines and methods.
struct SLANT_SUM {
  i64 dx = 0, dy = 0;
};

// Ten times the vector between the centroids of lower and upper half; (0, 0) when it leans too far or a half is empty.
SLANT_VECTOR outline_halves_slant(const POLY_STEP& outline);
// Adds the strokes that run straight between two rows, which lie one `divisor`th from a and from b (a above b).
void outline_stroke_slant(const POLY_STEP& outline, i32 a, i32 b, i32 divisor, SLANT_SUM& sum);
// Adds point pairs of the left or right side of a curved shape that stands between top and bottom.
void outline_curved_side_slant(const POLY_STEP& outline, i32 top, i32 bottom, bool left, SLANT_SUM& sum);

// The lean between two rows, which lie at the fractions `upper` and `lower` of the height from the bottom.
struct BAND_SLANT {
  i32 top = 0, bottom = 0;
  i32 ratio_limit = 8;  // leans that are steeper are rounded towards upright
  int mode = 0;         // 1 both sides, 2 left side, 3 right side, 4 mean of the two
  f32 upper = 0.75f, lower = 0.25f;
  bool long_runs = false;  // a long vertical run means upright
};
// Ten times the vector; dx = 0 for upright. Nothing when no point lies beside the two rows, or for mode 0.
std::optional<SLANT_VECTOR> outline_band_slant(const POLY_STEP& outline, const BAND_SLANT& how);

}  // namespace zenk
