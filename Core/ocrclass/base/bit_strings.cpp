#include "Core/ocrclass/base/bit_strings.h"

#include <algorithm>
#include <array>
#include <bit>

#include "host/base/bit_rows.h"
#include "host/base/log.h"

namespace zenk {

namespace {

// The first bit in [from, to) that differs from those of `passed`: 0 to find a set one, 0xff for a clear one.
i32 find_other(const u8* bits, i32 from, i32 to, u8 passed) {
  if (from >= to) return to;
  u8 byte = static_cast<u8>((bits[from >> 3] ^ passed) & 0xff >> (from & 7));
  i32 at = from & ~7;
  while (!byte && to - at > 8) byte = bits[(at += 8) >> 3] ^ passed;
  return std::min(at + std::countl_zero(byte), to);
}

}  // namespace

i32 bits_find_set(const u8* bits, i32 from, i32 to) { return find_other(bits, from, to, 0); }
i32 bits_find_clear(const u8* bits, i32 from, i32 to) { return find_other(bits, from, to, 0xff); }

void bits_copy(u8* to, i32 to_bit, const u8* from, i32 from_bit, i32 n) {
  to += to_bit >> 3;
  to_bit &= 7;
  while (n > 0) {
    // As many bits as the target's byte still takes. The source's next byte is read only when it holds some of them.
    const i32 count = std::min(n, 8 - to_bit), shift = from_bit & 7;
    const u8* source = from + (from_bit >> 3);
    u32 bits = static_cast<u32>(*source) << shift;
    if (shift + count > 8) bits |= source[1] >> (8 - shift);
    const u32 mask = (0xffu >> to_bit) & (0xff00u >> (to_bit + count));
    *to = static_cast<u8>((*to & ~mask) | ((bits & 0xff) >> to_bit & mask));
    ++to;
    to_bit = 0;
    from_bit += count;
    n -= count;
  }
}

void bits_copy_clear_rest(u8* to, const u8* from, i32 from_bit, i32 n, i32 length) {
  constexpr i32 WORD = 64;
  i32 at = 0;
  for (; n > 0 && at < length; n -= WORD, from_bit += WORD) {
    u64 word;
    read_bits(from, from_bit, std::min(n, WORD), &word);
    for (const i32 end = std::min(at + 8, length); at < end; word <<= 8) to[at++] = static_cast<u8>(word >> 56);
  }
  if (at < length) mem_zero(to + at, static_cast<std::size_t>(length - at));
}

i32 bits_count(const u8* bytes, i32 n) {
  // The build's plain processor has no instruction for it.
  static constexpr auto POPULATION = [] {
    std::array<u8, 256> table{};
    for (u32 byte = 0; byte < 256; ++byte) table[byte] = static_cast<u8>(std::popcount(byte));
    return table;
  }();
  i32 count = 0;
  for (i32 i = 0; i < n; ++i) count += POPULATION[bytes[i]];
  return count;
}

void halt_engine(i32 number) { i_halt(number); }

}  // namespace zenk
