// Underlines, leaders and rules that are none.
#pragma once

#include "host/page.h"

namespace zenk {

// The boxes of the horizontal rules that the engine found, in an array of D_RmAlloc; their number.
i32 horizontal_rule_rects(CPage& page, tagRECT*& rects);

}  // namespace zenk
