// Which way letters make sense. Their boxes tell how lines run; which of its two ends is up, only the letters know:
// many a table or price list has hardly one that rises above the others or hangs below them.
#pragma once

#include <vector>

#include "host/scan/text_lay.h"

namespace zenk {

// Quarter turns, clockwise, that set most letters upright. 0 also when too few of them can be read to be sure, or where
// the trained file for the languages is missing. Letters of another alphabet tell as well, just not as soon.
i32 quarters_to_upright(const TEXT_LAY& lay, const std::vector<i32>& languages);

}  // namespace zenk
