// A heap over memory that its user brings, area by area, with blocks that can be moved together.
//
// Blocks come in units of 32 bytes by first fit. The user links allocated blocks into rings of his own through `next`
// and `previous`; with `movable` set, space_compact may move a block towards the start of its area and mends these
// links.
#pragma once

#include "host/base/types.h"

namespace zenk {

// Rings: circles of elements without a head. An element alone is a ring of one.
struct RING {
  RING* next;
  RING* previous;
};
RING* ring_init(RING* element);
RING* ring_splice(RING* a, RING* b);  // puts a's ring behind b
RING* ring_unlink(RING* element);

struct SPACE_BLOCK : RING {
  u32 size;  // bytes, this header included
  bool movable;

  void* data() { return this + 1; }
};
static_assert(sizeof(SPACE_BLOCK) == 24);

struct OCR_SPACE {
  SPACE_BLOCK areas, free;  // heads, sorted by address; their size is 0
  SPACE_BLOCK* rover;       // where the next search starts
  u32 in_use;               // bytes
  u32 free_bytes;
};

// Lays a space over the memory, which starts on a multiple of 8; null when it is too small to hold a block.
OCR_SPACE* space_init(void* memory, std::size_t n);
// Memory that continues an area extends it. A space holds at most 2 GB; what goes beyond is left out.
void space_add_area(OCR_SPACE& space, void* memory, std::size_t n);
// Room for n items of m bytes, or null when no free block is large enough.
SPACE_BLOCK* space_alloc(OCR_SPACE& space, std::size_t n, std::size_t m);
u32 space_release_block(OCR_SPACE& space, SPACE_BLOCK* block);  // size of the free block that holds it now
void space_compact(OCR_SPACE& space);

}  // namespace zenk
