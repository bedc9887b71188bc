/*
 * Hands out units of 32 bytes from areas kept in two rings sorted by address, one of area headers
 * and one of free blocks, each with a head of size 0 inside the space. A freed block returns to
 * its place in the free ring and joins its neighbours, so between calls no two free blocks touch.
 * Compaction relies on this when it takes whatever follows a free block for an allocated one.
 * Allocated blocks belong to no ring of the space.
 */
#include "Core/ocrclass/base/block_heap.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <functional>
#include <new>

namespace zenk {

namespace {

constexpr u32 UNIT = 32;  // bytes; blocks start and end on its multiples
constexpr u32 AREA_HEADER = UNIT;
constexpr u64 LARGEST_SPACE = u64{1} << 31;  // so that sizes and sums fit their fields

u8* address(SPACE_BLOCK* block) { return reinterpret_cast<u8*>(block); }
SPACE_BLOCK* end_of(SPACE_BLOCK* block) { return reinterpret_cast<SPACE_BLOCK*>(address(block) + block->size); }
SPACE_BLOCK* next_of(SPACE_BLOCK* block) { return static_cast<SPACE_BLOCK*>(block->next); }
SPACE_BLOCK* previous_of(SPACE_BLOCK* block) { return static_cast<SPACE_BLOCK*>(block->previous); }
// std::greater orders pointers into unrelated memory too, where the plain operator promises no
// consistent answer.
bool lies_above(const SPACE_BLOCK* a, const SPACE_BLOCK* b) { return std::greater<>()(a, b); }

// A header at that place, in a ring of its own.
SPACE_BLOCK* make_block(void* at, u32 size) {
  auto* block = new (at) SPACE_BLOCK{{nullptr, nullptr}, size, false};
  ring_init(block);
  return block;
}

// Joins a free block with the next one when nothing lies between them.
void merge_with_next(OCR_SPACE& space, SPACE_BLOCK* block) {
  SPACE_BLOCK* next = next_of(block);
  // Heads are told apart by identity: the head of an empty ring ends where it starts and would
  // pass for its own neighbour.
  if (block == &space.free || next == &space.free || end_of(block) != next) return;
  ring_unlink(next);
  block->size += next->size;
}

// Moves the block behind a free one to that one's place. The free block, which now follows it.
SPACE_BLOCK* sink_block(OCR_SPACE& space, SPACE_BLOCK* free) {
  const u32 free_size = free->size;
  SPACE_BLOCK *before = previous_of(free), *moved = end_of(free);
  ring_unlink(free);
  // Read before the move, because a lone block links to its own old address and the copy would
  // keep that.
  const bool is_alone = moved->next == moved;
  std::memmove(address(free), address(moved), moved->size);
  moved = free;
  if (is_alone) {
    ring_init(moved);
  } else {
    moved->next->previous = moved;
    moved->previous->next = moved;
  }
  // This header may fall on bytes that the block held before, so it is written only after the
  // move.
  SPACE_BLOCK* rest = make_block(end_of(moved), free_size);
  ring_splice(rest, before);
  merge_with_next(space, rest);
  return rest;
}

}  // namespace

RING* ring_init(RING* element) { return element->next = element->previous = element; }

RING* ring_splice(RING* a, RING* b) {
  // Both ends are read before links change. Rings a, x and b, y become b, a, x, y; a and b must
  // come from different rings.
  RING *last = a->previous, *behind = b->next;
  b->next = a;
  a->previous = b;
  last->next = behind;
  behind->previous = last;
  return a;
}

RING* ring_unlink(RING* element) {
  element->previous->next = element->next;
  element->next->previous = element->previous;
  return ring_init(element);
}

OCR_SPACE* space_init(void* memory, std::size_t n) {
  if (n < sizeof(OCR_SPACE)) return nullptr;
  auto* space = new (memory) OCR_SPACE{};
  ring_init(&space->areas);
  ring_init(&space->free);
  space->rover = &space->free;
  space_add_area(*space, space + 1, n - sizeof(OCR_SPACE));
  return space->free_bytes > 0 ? space : nullptr;
}

void space_add_area(OCR_SPACE& space, void* memory, std::size_t n) {
  const auto at = reinterpret_cast<std::uintptr_t>(memory);
  // An address 8 beyond a multiple of 32 skips 24 bytes; on a multiple the outer remainder turns
  // 32 into 0.
  const std::size_t skipped = (UNIT - at % UNIT) % UNIT;
  if (n < skipped) return;
  n = std::min<std::size_t>(n - skipped, LARGEST_SPACE - space.in_use - space.free_bytes) / UNIT * UNIT;
  u8* start = static_cast<u8*>(memory) + skipped;
  auto* area = reinterpret_cast<SPACE_BLOCK*>(start);

  SPACE_BLOCK* below = previous_of(&space.areas);
  while (below != &space.areas && lies_above(below, area)) below = previous_of(below);
  if (below != &space.areas && end_of(below) == area) {
    if (n < UNIT) return;
    below->size += static_cast<u32>(n);
  } else {
    if (n < AREA_HEADER + UNIT) return;
    // The header at the start also keeps free blocks of two touching areas from merging.
    ring_splice(make_block(start, static_cast<u32>(n)), below);
    start += AREA_HEADER;
    n -= AREA_HEADER;
  }
  // Counted as in use first, because the release takes the same amount off again.
  space.in_use += static_cast<u32>(n);
  space_release_block(space, make_block(start, static_cast<u32>(n)));
}

SPACE_BLOCK* space_alloc(OCR_SPACE& space, std::size_t n, std::size_t m) {
  if (m != 0 && n > LARGEST_SPACE / m) return nullptr;
  // 8 bytes fit into one unit with the header, 9 take two. Even 0 bytes need 32, so the head never
  // fits.
  const std::size_t size = (n * m + sizeof(SPACE_BLOCK) + UNIT - 1) / UNIT * UNIT;
  SPACE_BLOCK* block = space.rover;
  while (block->size < size) {
    block = next_of(block);
    if (block == space.rover) return nullptr;
  }
  if (block->size >= size + UNIT) {
    SPACE_BLOCK* rest = make_block(address(block) + size, static_cast<u32>(block->size - size));
    ring_splice(rest, block);
    block->size = static_cast<u32>(size);
  }
  // Must precede the unlinking, which makes the block its own successor.
  space.rover = next_of(block);
  ring_unlink(block);
  space.in_use += block->size;
  space.free_bytes -= block->size;
  return block;
}

// The user takes the block out of his own ring first; its links are overwritten here without
// mending the neighbours.
u32 space_release_block(OCR_SPACE& space, SPACE_BLOCK* block) {
  block->movable = false;
  space.in_use -= block->size;
  space.free_bytes += block->size;

  const bool above_rover = space.rover == &space.free || lies_above(block, space.rover);
  SPACE_BLOCK* below = previous_of(above_rover ? &space.free : space.rover);
  while (below != &space.free && lies_above(below, block)) below = previous_of(below);
  ring_init(block);
  ring_splice(block, below);
  // Upper neighbour first: once `below` has swallowed the block, the block can no longer reach it.
  // Sizes 64, 32 and 96 become 64 and 128, then 192.
  merge_with_next(space, block);
  merge_with_next(space, below);
  space.rover = next_of(below) == block ? block : below;
  return space.rover->size;
}

void space_compact(OCR_SPACE& space) {
  SPACE_BLOCK* area = next_of(&space.areas);
  for (SPACE_BLOCK* free = next_of(&space.free); free != &space.free;) {
    while (!lies_above(end_of(area), free)) area = next_of(area);
    // The test for the area's end comes first, since no header need exist there.
    const bool can_move = end_of(free) != end_of(area) && end_of(free)->movable;
    free = can_move ? sink_block(space, free) : next_of(free);
  }
  // The old rover may have been merged or overwritten.
  space.rover = next_of(&space.free);
}

}  // namespace zenk
