// Areas, bounds and shape tests of polygons.
#pragma once

#include <optional>
#include <span>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_BASE;
struct POLY_VECT;

// The box that the polygon is, when it is an axis-parallel rectangle of four vectors.
std::optional<I2BOX> vect_as_box(const POLY_VECT& polygon);
// True when it runs close to all four sides of its box.
bool vect_is_rectangular(const POLY_VECT& polygon, I2COORD margins);

// Narrows [lo, hi] at the point's column to what lies between the polygon's edges above and below it.
void vect_column_bounds(const POLY_VECT& polygon, I2COORD point, i32& lo, i32& hi);
enum class BOX_EDGE { TOP, BOTTOM };
// Moves that edge of the box inwards to the nearest polygon edge within the box's columns.
void vect_trim_box_to_edges(const POLY_VECT& polygon, I2BOX& box, BOX_EDGE edge);
// Widen the profile of rows lo, lo + 1 ... by the polygon's edges; the caller has filled it.
void vect_row_min_x(const POLY_VECT& polygon, i32 lo, std::span<i32> profile);
void vect_row_max_x(const POLY_VECT& polygon, i32 lo, std::span<i32> profile);
// For each row (column) of the box, the extent of the polygon's interior that belongs to it. 2147483647 and -2147483648
// where there is none.
void vect_row_inner_bounds(const POLY_VECT& polygon, const I2BOX& box, std::span<i32> left, std::span<i32> right);
void vect_column_inner_bounds(const POLY_VECT& polygon, const I2BOX& box, std::span<i32> top, std::span<i32> bottom);

// Signed common areas: positive for polygons of one orientation.
i32 vect_overlap(const POLY_VECT& a, const POLY_VECT& b);
i32 vect_area_in_box(const POLY_VECT& polygon, const I2BOX& box);
i32 poly_area_in_box(const POLY_BASE& node, const I2BOX& box);      // of any node, chains included
bool vect_box_covered(const POLY_VECT& polygon, const I2BOX& box);  // the box lies wholly inside

enum OUTLINE_CHECK : int {
  OUTLINE_SIMPLE = 0,    // every row holds one span
  OUTLINE_SPANS = 1,     // well formed, but some row holds several
  OUTLINE_CROSSED = 2,   // sides do not alternate
  OUTLINE_BROKEN = 3,    // a row without width, or without contact to the one above
  OUTLINE_DIAGONAL = 4,  // an edge that is neither horizontal nor vertical
  OUTLINE_OPEN = 5,      // does not lead back to its start
};
OUTLINE_CHECK vect_check_outline(const POLY_VECT& polygon);

}  // namespace zenk
