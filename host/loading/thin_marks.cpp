/*
 * Draws thin marks into the cleaned image that the scan shows as loose pieces. The boxes of the
 * scan are sorted by size into round dots, tiny specks and flat pieces. From each dot a chain of
 * specks is followed downwards and drawn as a line, and flat pieces that lie level are filled up
 * to a dash. The scan is only measured and ink is only added to `clean`, so both must have the
 * same coordinates, and `clean` one bit a pixel.
 */
#include "host/loading/thin_marks.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "host/image/dashes.h"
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
  // Must run after the last add and before the first search, which halves the columns by their
  // tops.
  void sort() {
    for (std::vector<tagRECT>& column : columns_) std::ranges::sort(column, {}, &tagRECT::top);
  }
  // The highest one that begins in these columns and rows; null without any.
  const tagRECT* first_in(i32 left, i32 right, i32 top, i32 bottom) const {
    const tagRECT* first = nullptr;
    // Boxes are filed by their left edge alone: edges from 40 to 70 are looked for in the columns
    // 1 and 2. Both also hold boxes outside that range, hence the test of `left` below.
    for (i32 i = std::max(left, 0) / COLUMN; i <= right / COLUMN && i < std::ssize(columns_); ++i) {
      const std::vector<tagRECT>& column = columns_[static_cast<std::size_t>(i)];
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
  // Begins on the last inked row of the upper piece. At least one row, because the slope is
  // divided by it.
  const i32 top = upper.bottom - 1, rows = std::max<i32>(lower.bottom - 1 - top, 1);
  for (i32 row = 0, x = from; row <= rows; ++row) {
    const i32 next = from + (to - from) * row / rows;
    // Walks sideways to the next place and inks all on the way, so that a flat line has no holes:
    // from 10 to 13 it sets 10, 11, 12 and 13.
    for (;; x += next > x ? 1 : -1) {
      bw.row(top + row)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
      if (x == next) break;
    }
  }
}

// Level rows of flat pieces, with gaps no wider than a few pixels. `pieces` are in the order of their left edges.
void join_dashes(const std::vector<tagRECT>& pieces, i32 resolution, CImage& clean) {
  constexpr i32 FLAT = 2, GAP = 4, OFF = 1, PART_INKED = 3;  // pixels; one of so many columns
  std::vector<bool> used(pieces.size());
  for (std::size_t first = 0; first < pieces.size(); ++first) {
    if (used[first] || height_of(pieces[first]) > FLAT) continue;
    tagRECT dash = pieces[first];
    i32 ink = width_of(dash), count = 1, row = dash.top;
    // May stop at the first piece too far right, because the pieces are sorted by their left
    // edges. The limit moves on as the dash grows.
    for (std::size_t next = first + 1; next < pieces.size() && pieces[next].left <= dash.right + GAP; ++next) {
      const tagRECT& piece = pieces[next];
      // Compared with the piece joined last, not with the first, so a slightly tilted dash can
      // climb one pixel from piece to piece.
      if (used[next] || height_of(piece) > FLAT || std::abs(piece.top - row) > OFF || piece.left < dash.right) continue;
      used[next] = true;
      row = piece.top;
      dash = {dash.left, std::min(dash.top, piece.top), piece.right, std::max(dash.bottom, piece.bottom)};
      ink += width_of(piece), ++count;
    }
    // A single piece has no gap to fill. A dash 30 pixels wide needs at least 10 inked columns.
    if (count < 2 || PART_INKED * ink < width_of(dash) || !is_dash_between_letters(dash, clean, resolution)) continue;
    for (i32 x = dash.left; x < dash.right; ++x)
      for (i32 y = (dash.top + dash.bottom) / 2 - 1, end = y + FLAT; y < end; ++y)
        clean.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  }
}

}  // namespace

void join_thin_marks(const CImage& scan, CImage& clean, i32 resolution) {
  constexpr i32 GAP = 2;                                                                             // pixels
  // At 300 dpi: specks up to 3 pixels, dots from 4 to 10, and a chain may go on until it is 9
  // below its dot.
  const i32 speck = std::max(resolution / 100, 1), least = resolution / 75, most = resolution / 28;  // dots
  const i32 longest = resolution / 33;
  std::vector<tagRECT> dots, flat;
  SPECKS specks(scan.width);
  for (const tagRECT& box : INK_LABELS::boxes_of(scan)) {
    const i32 large = std::max(width_of(box), height_of(box)), small = std::min(width_of(box), height_of(box));
    // Asked apart from the sizes below: a flat piece can be a speck or a dot as well.
    if (height_of(box) <= speck && width_of(box) <= most) flat.push_back(box);
    if (large <= speck)
      specks.add(box);
    else if (large >= least && large <= most && 5 * small >= 3 * large)
      dots.push_back(box);
  }
  specks.sort();
  for (const tagRECT& dot : dots)
    for (tagRECT end = dot; end.bottom < dot.bottom + longest;) {
      // The end of the range is not included, so up to 2 white rows may lie between. Each speck
      // begins at or below the end of the last, so the chain moves down and comes to an end.
      const tagRECT* next = specks.first_in(dot.left, dot.right, end.bottom, end.bottom + GAP + 1);
      if (!next) break;
      join(clean, end, *next);
      end = *next;
    }
  std::ranges::sort(flat, {}, &tagRECT::left);
  join_dashes(flat, resolution, clean);
}

}  // namespace zenk
