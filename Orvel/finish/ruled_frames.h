// Frames that page parse has not seen as boxes: rules around a text whose sides are worn, whose corners are rounded, or
// whose upper side gives way to a title.
#pragma once

#include <vector>

#include "host/page/page.h"

namespace zenk {

struct RULED_FRAME {
  tagRECT rect;
  std::vector<int> rules[4];  // the page's lines that make up each side: left, top, right, bottom
};

// Those that the page does not have yet. Column rules make none: they run on beyond the rules that they meet.
std::vector<RULED_FRAME> find_ruled_frames(const CPage& page, tagSIZE dpi);

}  // namespace zenk
