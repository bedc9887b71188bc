/*
 * Checks a heap that lives inside memory handed over by the caller and deals in units of 32 bytes.
 * The first test follows exact byte counts through splitting, merging and added areas; the second
 * mixes random allocation, release and compaction. A block is itself a ring node, so the test's
 * own ring is its way back to blocks that compaction has moved.
 */
#include "Core/ocrclass/base/block_heap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <set>
#include <vector>

namespace zenk {
namespace {

struct alignas(32) MEMORY {
  u8 bytes[1 << 16];
};

i64 offset(const OCR_SPACE& space, const SPACE_BLOCK* block) {
  return reinterpret_cast<const u8*>(block) - reinterpret_cast<const u8*>(&space);
}

TEST(BlockHeap, TakesUnitsAndMergesThem) {
  MEMORY memory;
  EXPECT_EQ(space_init(memory.bytes, 63), nullptr);
  EXPECT_EQ(space_init(memory.bytes, 127), nullptr);  // no room for a block
  OCR_SPACE& space = *space_init(memory.bytes, 1000);
  const u32 all = space.free_bytes;
  // Of 1000 bytes 992 are whole units, and 96 of overhead leave 896. The 127 bytes above round
  // down to 96 and leave nothing.
  EXPECT_EQ(all, 1000u / 32 * 32 - 64 - 32);

  // A block's size includes its header: a's single byte fits in one unit, b's 3 * 3 bytes need
  // two, so c starts 96 bytes after a.
  SPACE_BLOCK *a = space_alloc(space, 1, 1), *b = space_alloc(space, 3, 3), *c = space_alloc(space, 1, 8);
  EXPECT_EQ(a->size, 32u);
  EXPECT_EQ(b->size, 64u);
  EXPECT_EQ(offset(space, c) - offset(space, a), 96);
  EXPECT_EQ(space_alloc(space, 1000, 1), nullptr);
  EXPECT_EQ(space_alloc(space, SIZE_MAX / 2, 3), nullptr);
  EXPECT_EQ(space_release_block(space, a), 32u);
  // Release returns the size of the merged free block: b joins a to make 96, then c joins that and
  // the free tail.
  EXPECT_EQ(space_release_block(space, b), 96u);
  EXPECT_EQ(space_release_block(space, c), all);

  space_add_area(space, memory.bytes + 992, 320);  // continues the first
  EXPECT_EQ(space.free_bytes, all + 320);
  // 996 bytes fit neither in the 896 of the first area nor in the added 320, so both must have
  // become one block.
  EXPECT_NE(space_alloc(space, all + 100, 1), nullptr);
  space_add_area(space, memory.bytes + 2001, 70);  // too small once aligned
  EXPECT_EQ(space.free_bytes + space.in_use, all + 320);
}

// Blocks keep their data and their place in the user's ring whatever is allocated, released and moved around them.
TEST(BlockHeap, KeepsBlocksThroughCompaction) {
  std::mt19937 random(6);
  const auto below = [&](std::size_t limit) { return random() % limit; };
  MEMORY memory;
  OCR_SPACE& space = *space_init(memory.bytes, 20000);
  space_add_area(space, memory.bytes + 40000, 20000);
  space_add_area(space, memory.bytes + 22000, 10000);
  const u32 all = space.free_bytes;

  RING ring;
  ring_init(&ring);
  std::size_t count = 0;
  const auto pick = [&] {
    RING* at = ring.next;
    for (std::size_t i = below(count); i > 0; --i) at = at->next;
    return static_cast<SPACE_BLOCK*>(at);
  };
  for (int step = 0; step < 5000; ++step) {
    const std::size_t size = 8 + below(600);
    // A failed allocation falls through to the release branch, so a full heap empties again. The
    // count check there also keeps pick from taking a remainder by zero.
    if (SPACE_BLOCK* block = below(5) < 3 ? space_alloc(space, size, 1) : nullptr) {
      // The fill value follows from the size in the block's header, so a moved block can be
      // checked without a separate record.
      std::memset(block->data(), static_cast<int>(block->size / 32 & 0xff), block->size - sizeof(SPACE_BLOCK));
      block->movable = below(4) > 0;
      ring_splice(block, &ring);
      ++count;
    } else if (count > 0) {
      SPACE_BLOCK* gone = pick();
      ring_unlink(gone);
      space_release_block(space, gone);
      --count;
    }
    if (step % 50 == 0) space_compact(space);

    u32 in_use = 0;
    std::set<i64> places;
    for (RING* at = ring.next; at != &ring; at = at->next) {
      auto* block = static_cast<SPACE_BLOCK*>(at);
      ASSERT_EQ(at->next->previous, at);
      in_use += block->size;
      places.insert(offset(space, block));
      const u8* data = static_cast<const u8*>(block->data());
      ASSERT_TRUE(std::all_of(data, data + block->size - sizeof(SPACE_BLOCK),
                              [&](u8 byte) { return byte == (block->size / 32 & 0xff); }));
    }
    ASSERT_EQ(places.size(), count);
    ASSERT_EQ(space.in_use, in_use);
    ASSERT_EQ(space.free_bytes, all - in_use);
  }

  // With everything movable, each area ends in one free block.
  for (RING* at = ring.next; at != &ring; at = at->next) static_cast<SPACE_BLOCK*>(at)->movable = true;
  space_compact(space);
  int free_blocks = 0;
  for (const RING* at = space.free.next; at != &space.free; at = at->next) ++free_blocks;
  EXPECT_LE(free_blocks, 3);
}

}  // namespace
}  // namespace zenk
