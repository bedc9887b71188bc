// Strings of bits, numbered from the highest bit of byte 0, and a few operations on plain memory.
#pragma once

#include <cstring>

#include "host/base/types.h"

namespace zenk {

inline void* mem_zero(void* to, std::size_t n) { return std::memset(to, 0, n); }
inline void* mem_fill_ones(void* to, std::size_t n) { return std::memset(to, 0xff, n); }
inline void mem_move_words(void* to, const void* from, std::size_t n) { std::memmove(to, from, n); }

// The first set or clear bit in [from, to), else `to`.
i32 bits_find_set(const u8* bits, i32 from, i32 to);
i32 bits_find_clear(const u8* bits, i32 from, i32 to);
// Copies n bits; all others of the target stay. The ranges must not overlap.
void bits_copy(u8* to, i32 to_bit, const u8* from, i32 from_bit, i32 n);
// Copies to the front of the target and clears the rest of its `length` bytes.
void bits_copy_clear_rest(u8* to, const u8* from, i32 from_bit, i32 n, i32 length);
i32 bits_count(const u8* bytes, i32 n);

// For errors after which the engine's state cannot be trusted, such as a table that ran full: throws HaltError.
[[noreturn]] void halt_engine(i32 number);

}  // namespace zenk
