// Counts how far two columns of bitmap words differ. amm spends most of its time here.
#pragma once

#include <vector>

#include "host/base/types.h"

namespace zenk {

// A column of words, one a row. What lies outside it counts as set.
struct AMM_COLUMN {
  const u32* words = nullptr;
  i32 top = 0, bottom = 0;  // where it lies, in the rows that are looked at

  u32 at(i32 row, u32 outside = ~0u) const { return row >= top && row < bottom ? words[row - top] : outside; }
};

enum class AMM_DIFFERENCE {
  BOTH,
  ONLY_FIRST,
  ONE
};  // which bits count: set in both, in a and not in b, in one of them

// What is left of `budget` when each pixel between the rows costs 1, and patches more: runs of pixels that have others
// above them, by their length. Below 0, it did not suffice; by how much may then be anything.
i32 amm_spend_on_column(AMM_DIFFERENCE kind, const AMM_COLUMN& a, const AMM_COLUMN& b, i32 top, i32 bottom, i32 budget);

// What this processor can do it with, the quickest first.
using AMM_SPEND = i32 (*)(AMM_DIFFERENCE kind, const AMM_COLUMN& a, const AMM_COLUMN& b, i32 top, i32 bottom,
                          i32 budget);
std::vector<AMM_SPEND> ways_to_spend_on_column();

}  // namespace zenk
