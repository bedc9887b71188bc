// Memory that crosses the module's boundary, and the small blocks of code that counts its own sizes.
//
// The engine's records use `new`, containers and unique_ptr; these functions are for arrays that the host frees.
#pragma once

#include <cstdlib>
#include <new>

#include "host/base/types.h"

namespace zenk {

// Throws std::bad_alloc, never answers null. The size given back need not be kept with the block.
inline void* D_alloc_small(std::size_t size) { return ::operator new(size); }
inline void D_free_small(void* block, std::size_t /*size*/) { ::operator delete(block); }

// Arrays handed to a caller outside; null on failure.
inline void* D_RmAlloc(std::size_t size) { return std::malloc(size); }
inline void* D_RmReAlloc(void* block, std::size_t size) { return std::realloc(block, size); }
inline void D_RmFree(void* block) { std::free(block); }
inline void* D_RmAllocA(std::size_t size) { return D_RmAlloc(size); }
inline void D_RmFreeA(void* block) { D_RmFree(block); }

// The recognition's large buffers; null on failure.
inline void* ocr_malloc(std::size_t size) { return std::malloc(size); }
inline void ocr_free(void* block) { std::free(block); }

// Has the process keep up to 256 MB that it has released, for its next blocks, and take them from the system in large
// pages. Images come and go by the megabyte: fetching their memory anew, 4 KB at a time, costs more than what is done
// with them, up to a third of the time that a page takes. Blocks that were handed out before stay where they are.
void keep_freed_memory();

inline int RmMemCheckHeap(int = 0) { return 0; }  // the heap has no checks of its own
// The end of a page. Its memory is free by then and stays with the process: the next page takes it again, and fetching
// it anew from the system costs more than binarising an image.
inline void tidyup_fastmem() {}

}  // namespace zenk
