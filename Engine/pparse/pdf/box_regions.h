// Boxes, panels and frames of a drawn page. A file draws them as filled rectangles, which are large outlines around
// text and pictures on the page's image.
#pragma once

#include "Engine/pparse/pdf/region_moves.h"
#include "host/image/image.h"

namespace zenk {

// Turns filled rectangles into regions: BOX_REGN, or CONT_REGN where a user zone is the same. `background` is a colour
// that is no box's, or POLY_NO_COLOR.
void make_box_regions(POLY_LIST& tree, const PIXELS& image, i32 background);
// Ends the outlines that are but the frame of a box; what they hold goes to the box.
void lift_frames(POLY_LIST& tree, const PIXELS& image, i32 background);
// Ends the outlines along the edge of user zones that are no rectangles.
void lift_user_zone_outlines(POLY_LIST& tree, const PIXELS& image, i32 page_colour);

}  // namespace zenk
