// Rectangles that stand one below the other.
#pragma once

#include <vector>

#include "host/base/geometry.h"

namespace zenk {

// Joins each with the next while their widths differ by less than the tolerance (at least 4 pixels), and by less than
// twice that from the first: a slanted side then makes one rectangle.
void merge_rect_rows(std::vector<tagRECT>& rows, i32 tolerance);

}  // namespace zenk
