// Titles: lines of large letters above the text, found before page parse.
#pragma once

#include <vector>

#include "host/page/page.h"

namespace zenk {

RECERR find_title_zones(CPage& page, std::vector<tagRECT>& titles);
// Makes zones of them. `kind`: the descriptor's low byte.
RECERR add_title_zones(CPage& page, u8 kind, const std::vector<tagRECT>& titles);

}  // namespace zenk
