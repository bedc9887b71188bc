// Joins texts that stand below each other at the line distance that they have themselves: paragraphs that page parse
// has cut, and lines that stand too far apart for it.
#pragma once

#include "Engine/blocking/tidy/regions/region_merge.h"
#include "host/base/types.h"

namespace zenk {

void join_by_line_spacing(REGION_LIST& texts, f64 skew, bool one_line_regions);

// The text that stands next below the last line of a region; null when there is none, or when others stand between.
POLY_REGN* find_region_below(const REGION_LIST& texts, const POLY_REGN& region);
// Whether a rule runs through the gap between two regions.
bool rule_separates(const POLY_REGN& a, const POLY_REGN& b);

// Makes graphics of tall stacks of single characters that have no text beside them: letters that run down the page.
void demote_isolated_stacks(REGION_LIST& texts, REGION_LIST& others, i32 dpi);
bool region_is_character_stack(const POLY_REGN& region, i32 dpi);

}  // namespace zenk
