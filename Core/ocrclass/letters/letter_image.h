// Letters as bitmaps, for the classifiers.
#pragma once

#include "host/base/lists.h"
#include "host/base/types.h"
#include "host/image/image.h"

namespace zenk {

struct CLUMP;
struct LETTER_REC;

struct MARGINS {
  i32 left = 0, top = 0, right = 0, bottom = 0;
};

// Draws the letter into a new 1-bit bitmap of its box and the margins; rows are padded to 32 bits. Its joined clump
// goes before its image, that before its clumps, which stand in `clumps`.
PIXELS letter_render_pixels(const LETTER_REC& letter, const DLIST<CLUMP>& clumps, const MARGINS& margins = {});
// The same turned by half a turn, for upside-down text.
PIXELS letter_render_bitmap(const LETTER_REC& letter, const DLIST<CLUMP>& clumps, const MARGINS& margins = {});

}  // namespace zenk
