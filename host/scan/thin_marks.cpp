/*
 * Sorts the boxes of small marks in `scan` into dots, specks and flat pieces, and draws strokes
 * through those that belong together into `clean`, at the same coordinates. MARKS finds which of
 * them begin near a given spot. Tails below dots are drawn first; rows of flat pieces are then
 * tested against `clean` as it stands, with tails and earlier dashes in it.
 */
#include "host/scan/thin_marks.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "host/image/ink_labels.h"
#include "host/scan/dashes.h"

namespace zenk {
namespace {

i32 width_of(const tagRECT& box) { return box.right - box.left; }
i32 height_of(const tagRECT& box) { return box.bottom - box.top; }

// Finds the marks of a place among all those of a page.
class MARKS {
 public:
  // Keeps a reference to `boxes` and indices into it, so the vector must outlive this and stay
  // unchanged. Left edges must lie within 0 to `width`, since they pick a column unchecked.
  MARKS(const std::vector<tagRECT>& boxes, i32 width)
      : boxes_(boxes), columns_(static_cast<std::size_t>(width / COLUMN + 1)) {
    for (std::size_t i = 0; i < boxes.size(); ++i)
      columns_[static_cast<std::size_t>(boxes[i].left / COLUMN)].push_back(i);
    const auto top_of = [&boxes](std::size_t mark) { return boxes[mark].top; };
    for (std::vector<std::size_t>& column : columns_) std::ranges::sort(column, {}, top_of);
  }
  // Calls `visit(mark)` for those that begin in these columns and rows.
  template <class VISIT>
  void visit(i32 left, i32 right, i32 first_top, i32 last_top, VISIT&& visit) const {
    const auto top_of = [this](std::size_t mark) { return boxes_[mark].top; };
    // Both ends count. The outer columns also hold marks beyond them, hence the exact test below:
    // 40 to 70 reads columns 1 and 2, which span 32 to 95.
    for (i32 i = std::max(left, 0) / COLUMN; i <= right / COLUMN && i < std::ssize(columns_); ++i) {
      const std::vector<std::size_t>& column = columns_[static_cast<std::size_t>(i)];
      for (auto at = std::ranges::lower_bound(column, first_top, {}, top_of);
           at != column.end() && boxes_[*at].top <= last_top; ++at)
        if (boxes_[*at].left >= left && boxes_[*at].left <= right) visit(*at);
    }
  }

 private:
  static constexpr i32 COLUMN = 32;

  const std::vector<tagRECT>& boxes_;
  std::vector<std::vector<std::size_t>> columns_;  // in the order of their tops
};

// From the middle of one piece down to the end of the next.
void join(CImage& bw, const tagRECT& upper, const tagRECT& lower) {
  const i32 from = (upper.left + upper.right - 1) / 2, to = (lower.left + lower.right - 1) / 2;
  const i32 top = upper.bottom - 1, rows = std::max<i32>(lower.bottom - 1 - top, 1);
  // Each row is inked from where the last one stopped, so a slanted stroke has no breaks: 10 to 13
  // in 2 rows inks 10, then 10 to 11, then 11 to 13.
  for (i32 row = 0, x = from; row <= rows; ++row) {
    const i32 next = from + (to - from) * row / rows;
    for (;; x += next > x ? 1 : -1) {
      bw.row(top + row)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
      if (x == next) break;
    }
  }
}

// Level rows of flat pieces, with gaps no wider than a few pixels. `pieces` are in the order of their left edges.
void join_dashes(const std::vector<tagRECT>& pieces, i32 resolution, CImage& clean) {
  constexpr i32 FLAT = 2, GAP = 4, OFF = 1, PART_INKED = 3;  // pixels; one of so many columns
  const MARKS marks(pieces, clean.width);
  std::vector<bool> used(pieces.size());
  for (std::size_t first = 0; first < pieces.size(); ++first) {
    // Pieces taken into a row are not tried as a start again, even if that row was rejected.
    if (used[first] || height_of(pieces[first]) > FLAT) continue;
    tagRECT dash = pieces[first];
    i32 ink = width_of(dash), count = 1;
    for (std::size_t last = first;; ++count) {
      // Measured from the last piece, so a row may slant by a pixel a piece.
      const i32 row = pieces[last].top;
      std::size_t next = pieces.size();
      marks.visit(dash.right, dash.right + GAP, row - OFF, row + OFF, [&](std::size_t mark) {
        // The lowest index is the leftmost piece, as `pieces` are in order.
        if (!used[mark] && height_of(pieces[mark]) <= FLAT) next = std::min(next, mark);
      });
      if (next == pieces.size()) break;
      used[next] = true;
      const tagRECT& piece = pieces[next];
      dash = {dash.left, std::min(dash.top, piece.top), piece.right, std::max(dash.bottom, piece.bottom)};
      ink += width_of(piece), last = next;
    }
    // Pieces a pixel wide with gaps of 4 pass as a pair, 3 * 2 against a width of 6, but not as
    // three, 3 * 3 against 11.
    if (count < 2 || PART_INKED * ink < width_of(dash) || !is_dash_between_letters(dash, clean, resolution)) continue;
    for (i32 x = dash.left; x < dash.right; ++x)
      for (i32 y = (dash.top + dash.bottom) / 2 - 1, end = y + FLAT; y < end; ++y)
        clean.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  }
}

}  // namespace

void join_thin_marks(const CImage& scan, CImage& clean, i32 resolution) {
  constexpr i32 GAP = 2;                                                                             // pixels
  const i32 speck = std::max(resolution / 100, 1), least = resolution / 75, most = resolution / 28;  // dots
  const i32 longest = resolution / 33;
  std::vector<tagRECT> dots, specks, flat;
  for (const tagRECT& box : INK_LABELS::boxes_of(scan)) {
    const i32 large = std::max(width_of(box), height_of(box)), small = std::min(width_of(box), height_of(box));
    // A box may be flat and a speck at once, and so serve a tail as well as a dash.
    if (height_of(box) <= speck && width_of(box) <= most) flat.push_back(box);
    if (large <= speck)
      specks.push_back(box);
    else if (large >= least && large <= most && 5 * small >= 3 * large)
      dots.push_back(box);
  }
  const MARKS marks(specks, scan.width);
  // Each speck begins at or below the end of the last, so the walk moves down until it ends. The
  // last one may reach past `longest`.
  for (const tagRECT& dot : dots)
    for (tagRECT end = dot; end.bottom < dot.bottom + longest;) {
      const tagRECT* next = nullptr;
      marks.visit(dot.left, dot.right, end.bottom, end.bottom + GAP, [&](std::size_t mark) {
        if (!next || specks[mark].top < next->top) next = &specks[mark];
      });
      if (!next) break;
      join(clean, end, *next);
      end = *next;
    }
  std::ranges::sort(flat, {}, &tagRECT::left);
  join_dashes(flat, resolution, clean);
}

}  // namespace zenk
