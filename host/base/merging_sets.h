// Numbered things in sets that only ever merge. The smallest member stands for its set, so that nothing hangs on the
// order in which they merged.
#pragma once

#include <algorithm>
#include <cstddef>
#include <memory_resource>
#include <numeric>
#include <vector>

#include "host/base/types.h"

namespace zenk {

class MERGING_SETS {
 public:
  explicit MERGING_SETS(std::size_t count = 0, std::pmr::memory_resource* memory = std::pmr::get_default_resource())
      : up_(count, memory) {
    std::iota(up_.begin(), up_.end(), 0);
  }

  void reserve(std::size_t count) { up_.reserve(count); }

  // A new thing in a set of its own. Its number.
  i32 add() {
    up_.push_back(static_cast<i32>(up_.size()));
    return up_.back();
  }
  // The number that stands for the set of `i`.
  i32 find(i32 i) {
    while (up(i) != i) i = up(i) = up(up(i));
    return i;
  }
  void merge(i32 a, i32 b) {
    a = find(a), b = find(b);
    up(std::max(a, b)) = std::min(a, b);
  }

 private:
  i32& up(i32 i) { return up_[i]; }
  std::pmr::vector<i32> up_;
};

}  // namespace zenk
