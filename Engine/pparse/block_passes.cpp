#include "Engine/pparse/block_passes.h"

namespace zenk {

i32 merge_justified_last_lines(CL_SET&) { return 0; }
void merge_row_blocks(CL_SET&) {}
i32 merge_small_block_rows(CL_SET&) { return 0; }
i32 absorb_small_blocks_inside(CL_SET&) { return 0; }
void trim_block_margins(CL_SET&) {}
void drop_flat_blocks(CL_SET&) {}
f32 block_complexity(const CL_BLOCK&) { return 0; }

}  // namespace zenk
