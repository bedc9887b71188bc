// Rule lines with text close above them may underline it.
#pragma once

#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/neighbours/neighbour_grid.h"

namespace zenk {

// Makes them PART_UNDERLINE, and their outlines' shape class with them.
void retype_text_rule_lines(POLY_REGN& region, const NHOOD_GRAPH& graph);

}  // namespace zenk
