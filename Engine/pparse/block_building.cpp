#include "Engine/pparse/block_building.h"

namespace zenk {

void create_blocks(CL_SET&) {}
void merge_blocks(CL_SET&) {}
void refresh_block(CL_SET&, CL_BLOCK&) {}
void absorb_block(CL_SET&, CL_BLOCK&, CL_BLOCK&) {}
void compact_blocks(CL_SET&) {}
void sort_blocks_by_bottom(CL_SET&) {}
i32 merge_small_blocks_above(CL_SET&) { return 0; }
i32 merge_block_above(CL_SET&) { return 0; }

}  // namespace zenk
