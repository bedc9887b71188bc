// Fewer colours: merges those of a palette that lie close together.
#pragma once

#include "host/image/image.h"

namespace zenk {

struct COLOUR_ITEM;

// Palettes have 256 entries 0x00BBGGRR. Both answer how many colours are left, 0 when nothing was merged. `counts`
// receives the pixels of each colour in an array of D_RmAlloc.
u32 consolidate_image(PIXELS& image, u32 mode, PIXELS& indexed, u32* palette, i32 max_colours, u32*& counts);
u32 consolidate_palette(COLOUR_ITEM* items, i32 count, u32* palette, i32 max_colours);

}  // namespace zenk
