/*
 * Does no searching: graph and clump come back unchanged, and a null view is never read.
 */
#include "Engine/pparse/repeated_clumps.h"

namespace zenk {

void find_bucket_repeats(NHOOD_GRAPH&) {}

void find_row_repeats(const NHOOD_GRAPH&, CLUMP&, ParseView*) {}
void find_column_repeats(const NHOOD_GRAPH&, CLUMP&, ParseView*) {}

}  // namespace zenk
