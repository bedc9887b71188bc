#include "Engine/pparse/line_merging.h"

namespace zenk {

void process_lines(CL_SET&) {}
i32 merge_contained_lines(CL_SET&) { return 0; }
i32 merge_abutting_lines(CL_SET&) { return 0; }

}  // namespace zenk
