// Underlines, leaders and rules that are none.
#pragma once

#include <vector>

#include "host/page.h"

namespace zenk {

struct POLY_REGN;

// The boxes of the horizontal rules that the engine found, in an array of D_RmAlloc; their number.
i32 horizontal_rule_rects(CPage& page, tagRECT*& rects);

// Takes rules out of the non-text blocks that are strokes of letters or underlines.
void remove_fake_rules(const PIXELS& image, std::vector<POLY_REGN*>& text_blocks,
                       std::vector<POLY_REGN*>& nontext_blocks);

}  // namespace zenk
