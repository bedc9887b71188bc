#include "Engine/pparse/block_map.h"

namespace zenk {

// Everything is one block.
void compute_block_map(DLIST<CLUMP>&, i32, i32, CellMap& blocks) {
  for (u8& cell : blocks.cells()) cell = 0xff;
}

}  // namespace zenk
