// Written by `train word-chances`: of 100 words of a kind, and of 100 letters that the last repairs have read
// otherwise, how many are right on scans.
#pragma once

#include "host/base/types.h"

namespace zenk {

// clang-format off
inline constexpr u8 WORD_CHANCES[] = {
    57, 40, 18, 9, 82, 53, 42, 15, 91, 70, 48, 16,
    99, 88, 66, 44, 99, 94, 79, 68, 99, 97, 86, 80,
    81, 27, 33, 16, 96, 92, 75, 48, 97, 88, 76, 57,
};
// clang-format on
inline constexpr u8 REPAIR_CHANCE = 54;

}  // namespace zenk
