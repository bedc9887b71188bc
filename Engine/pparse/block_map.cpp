#include "Engine/pparse/block_map.h"

namespace zenk {

// Everything is one block.
void compute_block_map(DLIST<CLUMP>&, const BLOCK_SEARCH& search) {
  if (search.map)
    for (u8& cell : search.map->cells()) cell = 0xff;
}

}  // namespace zenk
