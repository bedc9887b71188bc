// One glyph, from its image to candidates: the one entry of the engine that reads.
//
// Off by default: `orvel_uses_zlv` starts the engine.
#pragma once

#include "Engine/classifiers/zlv/records/glyph_context.h"
#include "Engine/classifiers/zlv/records/zlv_state.h"
#include "host/base/types.h"

namespace zenk {

// Leaves its answers in `glyph.candidates`. True when a network takes the glyph for more than one character. `mode` is
// 0 to 2, the most thorough; `is_first`: also a glyph that has answers may be looked at.
bool zlv_recognize_glyph(ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph, i32 mode, bool is_first, const ZLV_LINES& lines);

}  // namespace zenk
