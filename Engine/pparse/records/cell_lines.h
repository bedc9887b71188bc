// Cells as bits, to count them by rows and columns.
#pragma once

#include <vector>

#include "host/base/types.h"

namespace zenk {

// The set cells of a region, in lines: all its rows, or all its columns.
class CellLines {
 public:
  CellLines(i32 lines, i32 length)
      : words_(length / 64 + 1), bits_(static_cast<std::size_t>(lines) * static_cast<std::size_t>(words_)) {}
  void set(i32 line, i32 at) { bits_[line * words_ + at / 64] |= u64{1} << at % 64; }
  // Of a line, from one cell to before another.
  i32 count(i32 line, i32 from, i32 to) const;
  // For each place where a window of so many lines fits between `first` and `last`: the share of the cells
  // [from, to) that stand in its shadow. Costs a word operation for 64 cells, times the logarithm of the window.
  std::vector<f32> window_profile(i32 first, i32 last, i32 window, i32 from, i32 to) const;

 private:
  i32 words_;  // of each line
  std::vector<u64> bits_;
};

}  // namespace zenk
