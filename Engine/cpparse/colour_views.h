// Pictures of the colour parse: regions and areas over the page, with their corners and colours.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "host/image/debug_window.h"
#include "host/image/image.h"

namespace zenk {

struct ColourPage;

// The regions of the page (or null) green, the areas of one colour (or null) in blue, rectangles among them yellow. At
// each corner stands where it lies and where the one around it lies. `palette`: 256 x (R, G, B), or null.
void show_color_parse(const char* title, const POLY_LIST* page, const POLY_LIST* colours, const u8* palette);
// The outlines of one step over the image that they were found in, in its pixels.
void show_color_outlines(const char* title, const ColourPage& page, const POLY_LIST& tree);
// The outline of each rectangle, and a piece of its colour in the corner.
void draw_color_rects(MANWIN& window, const POLY_LIST& rects, const u8* palette);
// The same over an image.
void show_color_rects(const CImage* image, const POLY_LIST& rects, const u8* palette);

}  // namespace zenk
