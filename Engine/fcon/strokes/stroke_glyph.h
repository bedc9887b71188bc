// A letter of the galley as the stroke tests see it.
#pragma once

#include "Engine/classifiers/glyphs/glyph_views.h"
#include "Engine/fcon/records/galley.h"

namespace zenk {

// Cuts the letter out of the page and measures it. False for a box without ink, or one that is too long to be a letter.
bool stroke_glyph_build(GLYPH_VIEWS& views, const GALLEY_LETTER& letter, const PIXELS& image);

}  // namespace zenk
