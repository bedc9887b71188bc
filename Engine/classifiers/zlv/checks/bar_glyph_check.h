// Upright bars: which of "1", "I", "l", "i" and "|" a glyph that is little more than one stroke may be.
//
// As shapes they look the same. What tells them apart are the flag and the feet: ink that reaches beyond the edges of
// the stroke's middle, at the top or the bottom, on the left or the right.
#pragma once

#include "Engine/classifiers/zlv/records/glyph_context.h"
#include "Engine/classifiers/zlv/records/zlv_state.h"

namespace zenk {

// Puts those that the glyph's ends speak against behind the others. `doubts_capitals`: an "I" without feet, too.
void zlv_bar_glyph_check(const ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph, bool doubts_capitals);

}  // namespace zenk
