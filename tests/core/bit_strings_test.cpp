/*
 * Checks searching, counting and copying of bits against plain loops that look at one bit at a
 * time. Random lengths and offsets bring in ranges that begin or end inside a byte, and empty
 * ones.
 */
#include "Core/ocrclass/base/bit_strings.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace zenk {
namespace {

// Bit 0 is the highest of the first byte: i = 10 is found in byte 1, moved up by 2. The mask drops
// what the shift pushes beyond the byte.
bool bit_at(const std::vector<u8>& bytes, i32 i) { return bytes[i >> 3] << (i & 7) & 0x80; }

// Against the same done bit by bit, on buffers that end with the last byte in use.
TEST(BitStrings, AgreeWithSingleBits) {
  std::mt19937 random(5);
  const auto below = [&](i32 limit) { return static_cast<i32>(random() % static_cast<u32>(limit)); };
  for (int round = 0; round < 3000; ++round) {
    // from_bit may equal bits and n may be 0, so empty ranges occur as well.
    const i32 bits = 1 + below(100), from_bit = below(bits + 1), n = below(bits - from_bit + 1), to_bit = below(20);
    std::vector<u8> from(static_cast<std::size_t>(bits + 7) / 8), to(static_cast<std::size_t>(to_bit + n + 7) / 8);
    // A third of the rounds have zeros and a third have ones throughout, so that long searches
    // without a hit are common.
    const u32 density = random() % 3;
    for (u8& byte : from) byte = static_cast<u8>(density == 0 ? 0 : density == 1 ? 0xff : random());
    for (u8& byte : to) byte = static_cast<u8>(random());

    for (const bool set : {true, false}) {
      // Without a hit this stops at `bits`, the answer expected of both searches.
      i32 first = from_bit;
      while (first < bits && bit_at(from, first) != set) ++first;
      ASSERT_EQ((set ? bits_find_set : bits_find_clear)(from.data(), from_bit, bits), first);
    }
    i32 count = 0;
    for (i32 i = 0; i < static_cast<i32>(from.size()) * 8; ++i) count += bit_at(from, i);
    ASSERT_EQ(bits_count(from.data(), static_cast<i32>(from.size())), count);

    std::vector<u8> copy = to;
    bits_copy(copy.data(), to_bit, from.data(), from_bit, n);
    for (i32 i = 0; i < static_cast<i32>(copy.size()) * 8; ++i) {
      // Bits of the target before and after the copied range have to keep their old values, even
      // in a shared byte.
      const bool is_copied = i >= to_bit && i < to_bit + n;
      ASSERT_EQ(bit_at(copy, i), is_copied ? bit_at(from, from_bit + i - to_bit) : bit_at(to, i));
    }
    // Unlike bits_copy this one writes from bit 0 and clears the target after n bits.
    bits_copy_clear_rest(to.data(), from.data(), from_bit, n, static_cast<i32>(to.size()));
    for (i32 i = 0; i < static_cast<i32>(to.size()) * 8; ++i)
      ASSERT_EQ(bit_at(to, i), i < n && bit_at(from, from_bit + i));
  }
}

TEST(BitStrings, AnEmptyRangeEndsWhereItShould) {
  // The start lies behind the end, and the end is the answer although bit 5 is set.
  const u8 ones = 0xff;
  EXPECT_EQ(bits_find_set(&ones, 5, 3), 3);
}

}  // namespace
}  // namespace zenk
