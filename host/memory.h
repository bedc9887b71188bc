// Memory that crosses the module's boundary, and the small blocks of code that counts its own sizes.
//
// The engine's records use `new`, containers and unique_ptr; these functions are for arrays that the host frees.
#pragma once

#include "host/types.h"

namespace zenk {

// Throws std::bad_alloc, never answers null. The size given back need not survive in the block.
void* D_alloc_small(std::size_t size);
void D_free_small(void* block, std::size_t size);

// Arrays handed to a caller outside; null on failure.
void* D_RmAlloc(std::size_t size);
void* D_RmReAlloc(void* block, std::size_t size);
void D_RmFree(void* block);

}  // namespace zenk
