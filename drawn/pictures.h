// The pictures of drawn pages: made up landscapes for photographs, and line drawings.
#pragma once

#include "drawn/ink.h"

namespace zenk::drawn {

// Hills in the haze, one chain behind the other, under a sky with a sun. Two pixels to the point.
Raster landscape(f64 width, f64 height, u32 seed);
// Line drawings that fill an area of the page. No line is thinner than `thinnest`.
void draw_machine(cairo_t* cairo, const Area& area, f64 thinnest);
void draw_chart(cairo_t* cairo, const Area& area, f64 thinnest, u32 seed);

}  // namespace zenk::drawn
