// Gathers lines into blocks, and joins the blocks that are pieces of one.
#pragma once

#include <span>

#include "Engine/pparse/text_lines/text_line_records.h"
#include "Engine/pparse/text_lines/text_line_views.h"
#include "host/base/threshold.h"

namespace zenk {

// Needs lines with their final boxes. Leaves them sorted by their tops.
void create_blocks(CL_SET& set);
// Runs all passes over the blocks until nothing changes, then gives each line its part of the block map.
void merge_blocks(CL_SET& set);

// --- For the passes ---

// Joins lines that stand side by side in one row of the block, and makes its means anew.
void refresh_block(CL_SET& set, CL_BLOCK& block);
// Gives a block all lines of another one, which is merged from then on.
void absorb_block(CL_SET& set, CL_BLOCK& block, CL_BLOCK& absorbed);
void absorb_blocks(CL_SET& set, CL_BLOCK& block, std::span<CL_BLOCK* const> absorbed);
void compact_blocks(CL_SET& set);  // releases merged blocks and lines, and sorts the blocks
void sort_blocks_by_bottom(CL_SET& set);

// Runs a pass over the blocks, and shows them when any have joined. `join(block)` returns how many joins it has made.
// Returns their number.
template <class JOIN>
i32 join_blocks(CL_SET& set, const char* pass, const INT_THRESHOLD& display, JOIN&& join,
                JoinAgenda::Order order = JoinAgenda::Order::onwards) {
  const i32 joins = set.block_map.run(pass, join, order);
  if (joins > 0 && display) show_clump_blocks(pass, set);
  return joins;
}

// Both return the number of joins.
i32 merge_small_blocks_above(CL_SET& set);  // headings and other small blocks with the paragraph below them
i32 merge_block_above(CL_SET& set);         // two pieces of an evenly spaced paragraph

}  // namespace zenk
