/*
 * The bodies are empty: sums, region types and node lists stay as passed in.
 */
#include "Engine/pparse/region_statistics.h"

namespace zenk {

void region_statistics(const POLY_BASE&, REGION_STATISTICS&) {}

void type_nontext_region(POLY_REGN&, const REGION_STATISTICS&, i32, bool) {}
void demote_small_text_regions(DLIST<POLY_BASE>&, i64, i32) {}

}  // namespace zenk
