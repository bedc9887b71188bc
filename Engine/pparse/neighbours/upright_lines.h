// Lines of text that run up or down the side of an ordinary page: the credit of a photograph, the label of an axis.
//
// On a page whose text may run either way, every clump is asked for its direction. Elsewhere that would cost time and
// mistakes, and only lines that stand out are sought: letters that follow each other closely in a column, while what
// stands beside them is further away.
#pragma once

#include <vector>

#include "Engine/pparse/neighbours/neighbour_grid.h"

namespace zenk {

// The clumps of each such line, from top to bottom. They look like text; whether they make a line is not tested.
std::vector<std::vector<CLUMP*>> find_upright_lines(const NHOOD_GRAPH& graph);

}  // namespace zenk
