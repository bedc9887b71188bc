// Underlines and leaders.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "host/page/page.h"

namespace zenk {

class LEADER_RULES;

struct LEADER_SEARCH {
  bool textual_pdf = false;
  bool keep_partial_underlines = false;
  bool from_input_image = false;
};
// Marks underlined letters, and puts leaders into the text. `outline_tree` may be null.
void FindLeaders(CPage& page, const PIXELS& image, const POLY_LIST* outline_tree, const LEADER_SEARCH& search);
// Its first part: the underlines among the rules, and of the page's own lines.
void find_underlines(CPage& page, LEADER_RULES& rules, const LEADER_SEARCH& search);

}  // namespace zenk
