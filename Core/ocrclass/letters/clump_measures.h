// Measures of a clump or of two, as sums over their outlines.
#pragma once

#include "Core/ocrclass/outlines/outline_profiles.h"
#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;
struct POLY_BASE;

i32 clump_length(const CLUMP& clump);  // steps of all outlines, holes included
i32 clump_area(const CLUMP& clump);    // ink
// Squared perimeter by area: 1 for a square, more for long or ragged shapes; not a number without outlines.
f32 clump_shape_factor(const CLUMP& clump);
f32 outline_compactness(const POLY_BASE& node);  // the same of one outline
f64 clump_thickness(const CLUMP& clump);         // mean width of its strokes; not a number without outlines
i32 clump_hole_count(const CLUMP& clump);
f64 clump_mean_x(const CLUMP& clump);
// What its own letter reads first; 0 without candidates.
u16 clump_reading(const CLUMP& clump);
// True when that is a letter or digit, no single stroke, and its shape is no simple one.
bool clump_is_alnum_letter(const CLUMP& clump);

// Widen the box by the clump's part inside a stripe. The second one takes only the outline with the most in it.
void clump_box_in_xrange(const CLUMP& clump, i32 x_lo, i32 x_hi, I2BOX& box);
void clump_y_extent_in_xrange(const CLUMP& clump, i32 x_lo, i32 x_hi, I2BOX& box);
void clump_x_extent_in_yband(const CLUMP& clump, i32 y_lo, i32 y_hi, I2BOX& box);

// Squared distance and points; 0 of a clump to itself.
NEAREST_POINTS clump_min_distance(const CLUMP& a, const CLUMP& b);

struct PROJECTION {
  i32 lo = 32767, hi = -32767;
};
// Where the clump lies across the direction, in pixels.
PROJECTION clump_projection_extent(const CLUMP& clump, I2COORD direction);
i32 clump_gap_along(const CLUMP& a, const CLUMP& b, I2COORD direction);
// The gap across slanted strokes, `direction` being their slant. Kept for the next clump of the list, whatever the
// direction then.
i32 clump_gap(CLUMP& a, const CLUMP& b, I2COORD direction);

// The heavy end of a quotation mark: -1 the lower, 1 the upper, 0 neither.
int clump_quote_wider_part(const CLUMP& clump);

// Moves the clumps that lie inside the node to the end of `out`, in one pass over the node's outline.
void outline_nest_in_box(const POLY_BASE& container, DLIST<CLUMP>& clumps, DLIST<CLUMP>& out);

}  // namespace zenk
