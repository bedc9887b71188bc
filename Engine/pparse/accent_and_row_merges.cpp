/*
 * Leaves the set unchanged; both merges report that nothing was joined.
 */
#include "Engine/pparse/accent_and_row_merges.h"

namespace zenk {

i32 merge_accents(CL_SET&) { return 0; }
i32 merge_justified_lines(CL_SET&) { return 0; }
void join_broken_chars(CL_SET&) {}

}  // namespace zenk
