// Which accent a letter has: the mark above its body is cut off and asked about alone.
#pragma once

#include "Engine/classifiers/zlv/records/glyph_context.h"
#include "Engine/classifiers/zlv/records/zlv_state.h"

namespace zenk {

// Whether a letter near the top of the list has siblings with other accents.
bool zlv_group_ambiguity_test(const ZLV_ENGINE& engine, const ZLV_GLYPH_CONTEXT& glyph);

// Puts the sibling on top whose accent the network of marks sees. No change when it sees none.
void zlv_resolve_marks(ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph);

}  // namespace zenk
