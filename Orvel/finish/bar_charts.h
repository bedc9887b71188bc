// Bar charts whose bars were taken for boxes of colour, and their sides for rules.
#pragma once

#include <vector>

#include "host/page/page.h"

namespace zenk {

// The areas of charts: filled frames without text, or rules of several heights, that stand on one line, with the rules
// that touch them.
std::vector<tagRECT> find_bar_charts(const CPage& page, i32 dpi);

}  // namespace zenk
