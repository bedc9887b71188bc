// The order in which a reader takes the parts of a page.
#pragma once

#include <vector>

#include "host/base/types.h"

namespace zenk {

struct POLY_BASE;
struct POLY_REGN;

// Sorts regions of one level into reading order: columns from left to right, the blocks of a column from top to bottom,
// and what reaches over several columns before or after all that it closes off. `around` is the region that holds them,
// or null: its rule lines part stories. The same result for every order of the input; noise comes last.
void regions_sort_reading_order(std::vector<POLY_REGN*>& regions, const POLY_REGN* around = nullptr);

// The rule for two regions alone: side by side from left to right, else from top to bottom. It is no strict order over
// many.
i32 region_compare_position(const POLY_BASE& a, const POLY_BASE& b);

}  // namespace zenk
