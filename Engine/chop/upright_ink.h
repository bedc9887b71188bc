// The ink of outlines and their holes, pushed upright by the slant of their letters, so that cuts run straight up.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

class UPRIGHT_INK {
 public:
  // The outline comes first, then its holes.
  UPRIGHT_INK(std::span<POLY_STEP* const> rims, I2COORD slant);
  // Of several outlines, with their holes, that lie in the box.
  UPRIGHT_INK(std::span<POLY_STEP* const> rims, const I2BOX& box, I2COORD slant);

  // Column u of row y is the page's column u + left + lean(y).
  i32 width = 0, height = 0;
  // Also for the columns next to the first and the last one, which are paper.
  bool is_ink(i32 u, i32 y) const { return ink_[place(u, y)]; }
  std::span<const u8> row(i32 y) const { return {&ink_[place(0, y)], static_cast<std::size_t>(width)}; }  // 1 for ink
  // Places on the page, and whether there is ink of the outline.
  i32 x_of(i32 u, i32 y) const { return u + left_ + lean(y); }
  i32 y_of(i32 y) const { return y + top_; }
  i32 column_of(i32 x, i32 y) const { return x - left_ - lean(y - top_); }
  i32 row_of(i32 y) const { return y - top_; }
  bool is_ink_at(i32 x, i32 y) const {
    const i32 u = column_of(x, y), row = row_of(y);
    return row >= 0 && row < height && u >= 0 && u < width && is_ink(u, row);
  }

 private:
  i32 lean(i32 y) const { return rise_ ? (height - 1 - std::clamp(y, 0, height - 1)) / rise_ : 0; }
  std::size_t place(i32 u, i32 y) const {
    return static_cast<std::size_t>(y) * static_cast<std::size_t>(width + 2) + static_cast<std::size_t>(u + 1);
  }

  i32 left_, top_;
  i32 rise_;  // rows for each column that the letters lean; 0: upright
  std::vector<u8> ink_;
};

}  // namespace zenk
