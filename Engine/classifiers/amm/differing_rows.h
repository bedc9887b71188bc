// Counts how far two columns of bitmap words differ. amm spends most of its time here.
#pragma once

#include <array>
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

// A letter is tried in four positions at once.
using AMM_COLUMNS = std::array<AMM_COLUMN, 4>;
using AMM_BUDGETS = std::array<i32, 4>;
inline bool amm_all_spent(const AMM_BUDGETS& budgets) {
  return (budgets[0] & budgets[1] & budgets[2] & budgets[3]) < 0;  // the sign
}

// Takes from each budget what its column of `b` differs from `a`: 1 for each pixel between the rows, and more for
// patches: runs of pixels that have others above them, by their length. Ends when all budgets are below 0; by how much
// one is may then be anything.
void amm_spend_on_columns(AMM_DIFFERENCE kind, const AMM_COLUMN& a, const AMM_COLUMNS& b, i32 top, i32 bottom,
                          AMM_BUDGETS& budgets);

// What this processor can do it with, the quickest first.
using AMM_SPEND = void (*)(AMM_DIFFERENCE kind, const AMM_COLUMN& a, const AMM_COLUMNS& b, i32 top, i32 bottom,
                           AMM_BUDGETS& budgets);
std::vector<AMM_SPEND> ways_to_spend_on_columns();

}  // namespace zenk
