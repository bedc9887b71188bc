// Cuts a glyph that holds several characters, by its projection on the line and its upper and lower contours.
#pragma once

#include "host/base/types.h"

namespace zenk {

struct GLYPH_RECORD;

// One cut (x, y, dx, dy) for a glyph of about `characters` characters. 1 when there is one, else -1.
i32 split_glyph(GLYPH_RECORD& glyph, i32 characters, u8 strategy, i32 cut[4]);

}  // namespace zenk
