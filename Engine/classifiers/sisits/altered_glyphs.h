// A letter that nobody knows, without what may be wrong with it: too much or too little ink, spurs, gaps in its
// strokes.
#pragma once

#include <functional>

#include "Engine/classifiers/glyphs/glyph_views.h"

namespace zenk {

struct LETTER_ORIGIN {
  bool is_piece = false;   // cut off its neighbours: the cut may have left it too much
  bool is_joined = false;  // made of several clumps: strokes between them may be lost
};

// Puts altered forms of the glyph to `knows`, until one is known; false when none is.
bool try_altered_glyphs(const GLYPH_VIEWS& glyph, LETTER_ORIGIN origin,
                        const std::function<bool(const GLYPH_VIEWS& altered)>& knows);

}  // namespace zenk
