// Written by `train word-chances`: of 100 words of a kind, and of 100 letters that the last repairs have read
// otherwise, how many are right on scans.
#pragma once

#include "host/base/types.h"

namespace zenk {

// clang-format off
inline constexpr u8 WORD_CHANCES[] = {
    57, 44, 21, 9, 83, 60, 44, 15, 91, 71, 50, 17,
    99, 89, 67, 47, 99, 95, 80, 68, 99, 97, 87, 79,
    82, 25, 31, 19, 97, 91, 72, 51, 97, 89, 80, 56,
};
// clang-format on
inline constexpr u8 REPAIR_CHANCE = 58;

}  // namespace zenk
