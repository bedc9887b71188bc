// Bar codes. To the neighbourhood they are the best of lines: dozens of clumps, all of one height.
#pragma once

#include <vector>

#include "host/base/lists.h"

namespace zenk {

struct CLUMP;

// The bars of all bar codes among the clumps, row by row. Costs n log n in upright strokes.
std::vector<CLUMP*> find_bar_codes(const DLIST<CLUMP>& clumps);

}  // namespace zenk
