#pragma once

#include "host/base/types.h"

namespace zenk {

// How many pixels are set. The build's plain processor has no instruction for it, and the library's call costs more.
constexpr i32 count_ink(u64 word) {
  word -= word >> 1 & 0x5555555555555555;
  word = (word & 0x3333333333333333) + (word >> 2 & 0x3333333333333333);
  word = (word + (word >> 4)) & 0x0f0f0f0f0f0f0f0f;
  return static_cast<i32>(word * 0x0101010101010101 >> 56);
}

}  // namespace zenk
