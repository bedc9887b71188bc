// Photographs in a grey or coloured page. Ink and paper show only scraps of them.
#pragma once

#include <vector>

#include "host/image/image.h"

namespace zenk {

// The boxes of areas that are covered with many greys from edge to edge, in pixels. Shadows, tinted boxes and bands are
// none, and neither is what covers the whole page: that is its ground. Throws std::bad_alloc.
std::vector<tagRECT> find_photographs(const CImage& page);

}  // namespace zenk
