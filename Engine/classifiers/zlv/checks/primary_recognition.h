// The first opinion on a glyph: what templates find, as a network that knows these look-alikes judges it, and what each
// of these characters may stand for.
#pragma once

#include "Engine/classifiers/zlv/records/glyph_context.h"
#include "Engine/classifiers/zlv/records/zlv_state.h"
#include "Engine/classifiers/zlv/shapes/template_search.h"

namespace zenk {

struct ZLV_PRIMARY_RESULT : ZLV_MATCH_LIST {
  bool is_split = false;  // a network takes the glyph for more than one character
};

// Fills `result` for a glyph that has its image, and answers the score of its best reading.
i32 zlv_primary_recognize(ZLV_ENGINE& engine, const ZLV_GLYPH_CONTEXT& glyph, i32 mode, ZLV_PRIMARY_RESULT& result);

// Reports all that is at least as good as `lowest` to the glyph's candidates.
void zlv_expand_primary_results(const ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph, const ZLV_PRIMARY_RESULT& result,
                                i32 lowest);

// The score, 0 to 1000, that an output of a network is worth.
i32 zlv_network_score(i32 value);

// What a network makes of a glyph. False when there is no such network, or nothing to measure.
bool zlv_ask_network(const ZLV_IMAGE& image, ZLV_NETWORK& network);

}  // namespace zenk
