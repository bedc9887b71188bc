// A glyph against all templates that its size and the page's resolution ask for.
#pragma once

#include "Engine/classifiers/zlv/records/glyph_context.h"
#include "Engine/classifiers/zlv/records/zlv_state.h"
#include "Engine/classifiers/zlv/shapes/template_search.h"

namespace zenk {

// Adds what the glyph looks like to `list`, best first, and answers the best score, 0 without any. The glyph has its
// image. Look-alikes that single pixels tell apart ("T" and "I", "Y" and the yen sign) are settled.
i32 zlv_match_templates_checked(ZLV_ENGINE& engine, const ZLV_GLYPH_CONTEXT& glyph, i32 mode, ZLV_MATCH_LIST& list);

// The same for the core of a bold glyph; nothing for others. What is in the list already tells whether the glyph may be
// an upright bar, whose core says little.
i32 zlv_match_templates(ZLV_ENGINE& engine, const ZLV_GLYPH_CONTEXT& glyph, i32 mode, ZLV_MATCH_LIST& list);

}  // namespace zenk
