// Drawing outlines into 1-bit bitmaps.
//
// Every vertical step toggles one pixel, the first one right of it. One pass along the rows then turns these marks into
// the interior: whole trees, holes and islands included, cost one pixel a step and one pass over the bitmap. All
// drawing is clipped to the bitmap; ink that reaches out of it on the left is cut at its edge.
#pragma once

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

class PIXELS;
struct POLY_BASE;
struct POLY_STEP;

// Marks one outline; the top left corner of its box comes to (x, y).
void outline_draw_into_pixels(const POLY_STEP& outline, i32 x, i32 y, PIXELS& bitmap);
// Marks all outlines of the node and of what lies below it; pixel (0, 0) stands for `origin`.
void outline_xor_into_pixels(const POLY_BASE& node, I2COORD origin, PIXELS& bitmap);
// Turns the marks of all rows into ink.
void pixels_parity_fill(PIXELS& bitmap);

// Toggles the ink of an outline, with holes left out, in a bitmap that may hold other ink; the top left corner of its
// box comes to (x, y), and nothing happens when one of the two is negative. The second turns it by half a turn.
void outline_fill_into_pixels(const POLY_STEP& outline, i32 x, i32 y, PIXELS& bitmap);
void outline_fill_into_pixels_turned(const POLY_STEP& outline, i32 x, i32 y, PIXELS& bitmap);

}  // namespace zenk
