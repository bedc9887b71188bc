// Fewer colours: merges those of a palette that lie close together.
#pragma once

#include "host/image/colour_item.h"
#include "host/image/image.h"

namespace zenk {

// Palettes have 256 entries 0x00BBGGRR. Both answer how many colours are left, 0 when nothing was merged; a pass makes
// at most `max_colours` merges.

// `mode` is how far colours are joined that nobody would tell apart: 1 far, 2 half as far, else as the image suggests.
// `indexed` becomes its 8-bit form, and `counts` the pixels of each colour in an array of D_RmAlloc.
u32 consolidate_image(PIXELS& image, u32 mode, PIXELS& indexed, u32* palette, i32 max_colours, u32*& counts);
// Gives the items their new places.
u32 consolidate_palette(COLOUR_ITEM* items, i32 count, u32* palette, i32 max_colours);

}  // namespace zenk
