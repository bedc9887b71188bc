// The three legs of an m, which the ligatures of three letters have, too.
#pragma once

#include "Engine/classifiers/glyphs/glyph_views.h"

namespace zenk {

// A row near the foot cuts three strokes, as thick as each other and as far apart.
bool has_even_legs(const GLYPH_VIEWS& glyph);

// The part above the legs: their two gaps show in it when feet close them below. Empty: the letter has no such part.
std::optional<GLYPH_PROFILES> part_above_feet(const GLYPH_VIEWS& glyph, i32 height);

}  // namespace zenk
