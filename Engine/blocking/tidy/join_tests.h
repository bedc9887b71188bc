// What the joins of text regions ask before they join two: whether the regions stand in one part of the page, whether a
// rule parts them, and what stands beside them.
#pragma once

#include "Engine/blocking/tidy/regions/region_merge.h"
#include "host/base/types.h"

namespace zenk {

// Whether no box, and no container that nobody has decided on, holds one of them alone, and both are in one table cell
// or in none.
bool same_column_structure(const POLY_REGN& a, const POLY_REGN& b);

// Whether no rule of what is around the upper region parts it from the lower one.
bool no_rule_between(const POLY_REGN& upper, const POLY_REGN& lower);

// Whether no long text stands close beside one of them, where the other one would reach into it.
bool no_column_beside(const REGION_LIST& texts, const POLY_REGN& a, const POLY_REGN& b);

// The mean gap between the groups of letters in a line, pixels.
i32 line_mean_run_gap(const BK_LINE& line, i32 dpi);

// The wide text that a narrow one stands at the left of, or in; null when there is none.
POLY_REGN* wide_region_right_of(const POLY_REGN& region, const REGION_LIST& texts);

// Joins degree signs and the like, alone in their region, to the text on their left. The number of joins.
i32 join_small_rings(REGION_LIST& texts, i32 dpi);

i32 compare_region_left_desc(const POLY_REGN& a, const POLY_REGN& b);  // the rightmost one first

}  // namespace zenk
