// Which way letters make sense, for text whose lines do not tell: Latin letters rise above the small ones where Greek
// and Cyrillic ones hang below them, and a page may have both.
#pragma once

#include <span>
#include <vector>

#include "host/image/image.h"

namespace zenk {

// Whether some hundred of these letters of a 1-bit image read better when they are turned by half. False where the
// trained file for the languages is missing, or neither way stands out.
bool reads_better_upside_down(const CImage& bits, std::span<const tagRECT> letters, const std::vector<i32>& languages);

}  // namespace zenk
