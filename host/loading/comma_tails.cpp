/*
 * Mends commas whose tails broke into specks, by tracing down from each dot. The boxes of the
 * scan's ink are parted by size into dots and specks; the specks are filed by column and sorted,
 * then each dot follows them downwards, link by link. Only `clean` is drawn on, at places measured
 * in the scan, so both images must line up.
 */
#include "host/loading/comma_tails.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "host/image/ink_labels.h"

namespace zenk {
namespace {

i32 width_of(const tagRECT& box) { return box.right - box.left; }
i32 height_of(const tagRECT& box) { return box.bottom - box.top; }

// Boxes by their columns, and in these by their tops.
class SPECKS {
 public:
  explicit SPECKS(i32 width) : columns_(static_cast<std::size_t>(width / COLUMN + 1)) {}
  void add(const tagRECT& box) { columns_[static_cast<std::size_t>(box.left / COLUMN)].push_back(box); }
  void sort() {
    for (std::vector<tagRECT>& column : columns_) std::ranges::sort(column, {}, &tagRECT::top);
  }
  // The highest one that begins in these columns and rows; null without any.
  const tagRECT* first_in(i32 left, i32 right, i32 top, i32 bottom) const {
    const tagRECT* first = nullptr;
    for (i32 i = std::max(left, 0) / COLUMN; i <= right / COLUMN && i < std::ssize(columns_); ++i) {
      const std::vector<tagRECT>& column = columns_[static_cast<std::size_t>(i)];
      // The binary search needs tops in rising order, so sort() must come after the last add().
      for (auto at = std::ranges::lower_bound(column, top, {}, &tagRECT::top); at != column.end() && at->top < bottom;
           ++at)
        if (at->left >= left && at->left <= right && (!first || at->top < first->top)) first = &*at;
    }
    return first;
  }

 private:
  static constexpr i32 COLUMN = 32;
  std::vector<std::vector<tagRECT>> columns_;
};

// From the middle of one piece down to the end of the next.
void join(CImage& bw, const tagRECT& upper, const tagRECT& lower) {
  const i32 from = (upper.left + upper.right - 1) / 2, to = (lower.left + lower.right - 1) / 2;
  // Bottoms lie one past the last row. At least one row, as the slope is divided by it.
  const i32 top = upper.bottom - 1, rows = std::max<i32>(lower.bottom - 1 - top, 1);
  for (i32 row = 0, x = from; row <= rows; ++row) {
    const i32 next = from + (to - from) * row / rows;
    // Fills sideways from the last column reached, so that slanted strokes stay connected: from 10
    // to 13 over three rows, row 1 gets columns 10 and 11, row 2 gets 11 and 12.
    for (;; x += next > x ? 1 : -1) {
      bw.row(top + row)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
      if (x == next) break;
    }
  }
}

}  // namespace

void join_comma_tails(const CImage& scan, CImage& clean, i32 resolution) {
  constexpr i32 GAP = 2;                                                                             // pixels
  // At 300 dpi specks measure up to 3 pixels, dots 4 to 10, and a tail may grow until it reaches 9
  // below its dot.
  const i32 speck = std::max(resolution / 100, 1), least = resolution / 75, most = resolution / 28;  // dots
  const i32 longest = resolution / 33;
  std::vector<tagRECT> dots;
  SPECKS specks(scan.width);
  for (const tagRECT& box : INK_LABELS::boxes_of(scan)) {
    const i32 large = std::max(width_of(box), height_of(box)), small = std::min(width_of(box), height_of(box));
    if (large <= speck)
      specks.add(box);
    else if (large >= least && large <= most && 5 * small >= 3 * large)
      dots.push_back(box);
  }
  specks.sort();
  for (const tagRECT& dot : dots)
    for (tagRECT end = dot; end.bottom < dot.bottom + longest;) {
      // Columns are always the dot's own, so a tail can't wander off sideways. Each find begins at
      // or below the last end, so the loop moves down and ends.
      const tagRECT* next = specks.first_in(dot.left, dot.right, end.bottom, end.bottom + GAP + 1);
      if (!next) break;
      join(clean, end, *next);
      end = *next;
    }
}

}  // namespace zenk
