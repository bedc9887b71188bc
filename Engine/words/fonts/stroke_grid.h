// Where on the page the print is darker or lighter: by how much strokes are thicker there, for each step of outline.
//
// Learned from the words themselves while they find their fonts. A cell that has seen few words answers for its
// surroundings.
#pragma once

#include <span>
#include <vector>

#include "Core/ocrclass/records/region.h"

namespace zenk {

class STROKE_GRID {
 public:
  explicit STROKE_GRID(std::span<POLY_REGN* const> regions);

  struct CELL {
    f32 mean = 0;
    i32 count = 0;  // words
  };
  CELL& lookup(i32 x, i32 y);
  static void add(CELL& cell, f32 drift) {
    cell.mean = (static_cast<f32>(cell.count) * cell.mean + drift) / static_cast<f32>(cell.count + 1);
    ++cell.count;
  }

 private:
  CELL& at(i32 column, i32 row) { return cells_[row * columns_ + column]; }

  i32 columns_ = 1, rows_ = 1;
  std::vector<CELL> cells_;
};

}  // namespace zenk
