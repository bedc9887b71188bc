/*
 * Joins no lines and answers 0 each time.
 */
#include "Engine/pparse/small_line_merges.h"

namespace zenk {

i32 merge_misc_chars(CL_SET&) { return 0; }
i32 merge_after_misc_chars(CL_SET&) { return 0; }
i32 merge_small_lines(CL_SET&, i32) { return 0; }

}  // namespace zenk
