// Ways up through ink along pixel edges, where they cut the least of it.
#pragma once

#include <vector>

#include "Engine/chop/upright_ink.h"
#include "host/base/types.h"

namespace zenk {

// Two strokes side by side make a run of ink twice as long as others, and leave no corner where they meet. Tells the
// edges between pixels in the middle of such runs.
class DOUBLE_STROKES {
 public:
  // `unit`: the height of the small letters.
  DOUBLE_STROKES(const UPRIGHT_INK& ink, i32 unit);
  bool meet_at(i32 u, i32 y) const { return middles_[at(u, y)]; }

 private:
  std::size_t at(i32 u, i32 y) const { return static_cast<std::size_t>(y * columns_ + u); }

  i32 columns_;
  std::vector<u8> middles_;
};

struct SEAM_WAY {
  i32 reach;  // columns to each side of its place
  // What it costs to step aside, and to enter or leave ink where its edge is flat: letters meet in corners. A row of
  // ink costs 16.
  i32 aside = 4, flat = 0;
};

// For each row, from the top, the column of the upright ink whose left edge the seam runs along.
std::vector<i32> find_seam(const UPRIGHT_INK& ink, const DOUBLE_STROKES& doubles, i32 place, const SEAM_WAY& way);

}  // namespace zenk
