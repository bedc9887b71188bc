// Rows of 1-bit images as 64-bit words, the leftmost pixel in the most significant bit.
//
// Who works on a piece of a row reads it into words and writes these back. Neither direction touches a byte outside the
// piece, so borrowed buffers need no room at their ends. Private to host/.
#pragma once

#include <algorithm>
#include <bit>
#include <cstring>

#include "host/base/count_ink.h"
#include "host/base/types.h"

namespace zenk {

static_assert(std::endian::native == std::endian::little, "load_word and store_word swap bytes");

inline u64 load_word(const u8* p) {
  u64 word;
  std::memcpy(&word, p, 8);
  return __builtin_bswap64(word);
}
// The first 1 to 8 bytes of a word, the others 0; reads none of these. Loads that overlap are quicker than a copy,
// which the processor cannot read back before it is written.
inline u64 load_part(const u8* p, i64 bytes) {
  const auto join = [&]<class HALF>(HALF first, HALF last) {
    std::memcpy(&first, p, sizeof first);
    std::memcpy(&last, p + bytes - sizeof last, sizeof last);
    const u64 back = static_cast<u64>(last) << (8 * (bytes - static_cast<i64>(sizeof last)));
    return __builtin_bswap64(first | back);
  };
  if (bytes >= 4) return join(u32{}, u32{});
  return bytes >= 2 ? join(u16{}, u16{}) : static_cast<u64>(*p) << 56;
}
inline void store_word(u8* p, u64 word) {
  word = __builtin_bswap64(word);
  std::memcpy(p, &word, 8);
}

constexpr i32 words_for(i32 bits) { return (bits + 63) / 64; }
inline constexpr i32 MAX_ROW_WORDS = words_for(MAX_IMAGE_SIDE) + 1;  // a row buffer for any image, with a word to spare
// A word whose first `count` pixels are set, count 0 to 64.
constexpr u64 leading_ones(i32 count) { return count <= 0 ? 0 : ~u64{0} << (64 - count); }

// Reads `count` > 0 pixels from x on into words_for(count) words; spare bits are 0.
inline void read_bits(const u8* row, i32 x, i32 count, u64* words) {
  const u8* p = row + x / 8;
  const i32 shift = x % 8;
  i64 bytes = (shift + count + 7) / 8;
  i32 left = count;
  if (shift == 0) {
    const i32 whole = count / 64;
    for (i32 i = 0; i < whole; ++i) words[i] = load_word(p + 8 * i);
    words += whole, left -= 64 * whole, p += 8 * whole, bytes -= 8 * whole;
  }
  for (; left > 0 && bytes >= 9; left -= 64, p += 8, bytes -= 8)
    *words++ = load_word(p) << shift | static_cast<u64>(p[8]) >> (8 - shift);
  if (left > 0) *words++ = load_part(p, bytes) << shift;
  if (count % 64) words[-1] &= leading_ones(count % 64);
}

// Overwrites `count` > 0 pixels from x on; the pixels beside them keep their value.
inline void write_bits(u8* row, i32 x, i32 count, const u64* words) {
  u8* p = row + x / 8;
  const i32 shift = x % 8;
  if (shift == 0) {
    const i32 whole = count / 64;
    for (i32 i = 0; i < whole; ++i) store_word(p + 8 * i, words[i]);
    words += whole, p += 8 * whole, count -= 64 * whole;
  }
  const i32 end = shift + count;  // counted from the first byte's first pixel
  u64 before = 0;                 // the word before, whose last pixels move into this one
  for (i32 at = 0; at < end; at += 64, p += 8) {
    const u64 word = at < count ? *words++ : 0;
    u64 bits = word >> shift;
    if (shift) bits |= before << (64 - shift);
    before = word;
    u64 mask = end - at >= 64 ? ~u64{0} : leading_ones(end - at);
    if (at == 0) mask &= ~u64{0} >> shift;
    if (end - at > 56) {
      if (~mask) bits = (load_word(p) & ~mask) | (bits & mask);
      store_word(p, bits);
    } else {
      for (i32 i = 0; i * 8 < end - at; ++i) {
        const u8 byte_mask = static_cast<u8>(mask >> (56 - 8 * i));
        p[i] = static_cast<u8>((p[i] & ~byte_mask) | (static_cast<u8>(bits >> (56 - 8 * i)) & byte_mask));
      }
    }
  }
}

// Makes rows of 64 pixels from columns: bit i of word k changes places with bit k of word i.
inline void transpose(u64 (&block)[64]) {
  u64 mask = 0x00000000ffffffff;
  for (i32 step = 32; step > 0; step /= 2, mask ^= mask << step)
    for (i32 k = 0; k < 64; k = (k + step + 1) & ~step) {
      const u64 swapped = (block[k] ^ block[k + step] >> step) & mask;
      block[k] ^= swapped;
      block[k + step] ^= swapped << step;
    }
}

// Calls use(from, to) for each run of set pixels, until it answers false.
template <class F>
void for_each_run(const u64* words, i32 word_count, F use) {
  i32 from = -1;  // of the run that has begun
  for (i32 i = 0; i < word_count; ++i) {
    // Inside a run the word is complemented, so that what is looked for is always the next set bit.
    for (u64 word = from < 0 ? words[i] : ~words[i]; word;) {
      const int bit = std::countl_zero(word);
      const i32 x = i * 64 + bit;
      if (from >= 0 && !use(from, x)) return;
      from = from < 0 ? x : -1;
      word = ~word & ~u64{0} >> bit;
    }
  }
  if (from >= 0) use(from, word_count * 64);
}

// Calls use(from, to) for each run of at least so many pixels. Such a run fills a byte, as few of a row of letters do.
template <class F>
void for_each_long_run(const u64* words, i32 word_count, i32 least, F use) {
  constexpr u64 LOW_BITS = 0x7f7f7f7f7f7f7f7f;  // of each byte
  if (least < 15) {
    for_each_run(words, word_count, [&](i32 from, i32 to) {
      if (to - from >= least) use(from, to);
      return true;
    });
    return;
  }
  i32 known = 0;  // runs that begin before were looked at
  for (i32 i = 0; i < word_count; ++i) {
    const u64 paper = ~words[i];
    u64 full = ~(((paper & LOW_BITS) + LOW_BITS) | paper | LOW_BITS);  // the first bits of filled bytes
    if (!full) continue;
    while (full &= ~leading_ones(std::min(known - 64 * i, 64))) {
      const i32 in_byte = std::countl_zero(full);
      i32 first = i, last = i;
      u64 before = paper & leading_ones(in_byte), behind = paper & ~leading_ones(in_byte);
      while (!before && first > 0) before = ~words[--first];
      while (!behind && ++last < word_count) behind = ~words[last];
      const i32 from = before ? 64 * first + 64 - std::countr_zero(before) : 0;
      known = behind ? 64 * last + std::countl_zero(behind) : 64 * word_count;
      if (known - from >= least) use(from, known);
    }
  }
}

}  // namespace zenk
