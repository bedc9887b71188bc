// Underlines, leaders and rules that are none.
#pragma once

#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "host/page/page.h"

namespace zenk {

struct POLY_REGN;

// The boxes of the horizontal rules that the engine found, in an array of D_RmAlloc; their number.
i32 horizontal_rule_rects(CPage& page, tagRECT*& rects);

struct LEADER_SEARCH {
  bool textual_pdf = false;
  bool keep_partial_underlines = false;
  bool from_input_image = false;
};
// Marks underlined letters, and puts leaders into the text. `outline_tree` may be null.
void FindLeaders(CPage& page, const PIXELS& image, const POLY_LIST* outline_tree, const LEADER_SEARCH& search);

// Takes rules out of the non-text blocks that are strokes of letters or underlines.
void remove_fake_rules(const PIXELS& image, std::vector<POLY_REGN*>& text_blocks,
                       std::vector<POLY_REGN*>& nontext_blocks);

}  // namespace zenk
