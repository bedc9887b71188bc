// Rules between columns that have worn to pieces. Each piece is as high as a letter or two and would pass for one: it
// would hold the columns together that the rule parts.
#pragma once

#include "host/base/types.h"

namespace zenk {

struct POLY_REGN;

// Takes the pieces from the region's clumps, which know their lines, to its rule_parts.
void find_worn_column_rules(POLY_REGN& region, i32 dpi);

}  // namespace zenk
