// Whether a glyph has fallen apart into two characters.
#include <algorithm>
#include <optional>
#include <span>

#include "Engine/chop/glyph_split.h"

namespace zenk {

namespace {

constexpr std::size_t MOST_PIECES = 5;

struct PIECE {
  i32 left, top, right, bottom;  // of its pixels, the last ones included

  i32 width() const { return right - left; }
  i32 height() const { return bottom - top; }
  i32 rows() const { return top + bottom; }  // twice its middle
  i32 columns() const { return left + right; }
};

// Ink that hangs together, also corner to corner; single columns and rows do not count. Nothing when there are too
// many.
std::optional<std::vector<PIECE>> find_pieces(SPLIT_GLYPH glyph) {
  std::vector<PIECE> pieces;
  std::vector<std::pair<i32, i32>> open;
  for (i32 x = 0; x < glyph.width; ++x)  // so that they come from left to right
    for (i32 y = 0; y < glyph.height; ++y) {
      if (!glyph.ink[glyph.place(x, y)]) continue;
      PIECE piece{x, y, x, y};
      const auto take = [&](i32 px, i32 py) {
        if (!glyph.at(px, py)) return;
        glyph.ink[glyph.place(px, py)] = 0;
        open.emplace_back(px, py);
      };
      take(x, y);
      while (!open.empty()) {
        const auto [px, py] = open.back();
        open.pop_back();
        piece.left = std::min(piece.left, px), piece.right = std::max(piece.right, px);
        piece.top = std::min(piece.top, py), piece.bottom = std::max(piece.bottom, py);
        for (const i32 dx : {-1, 0, 1})
          for (const i32 dy : {-1, 0, 1}) take(px + dx, py + dy);
      }
      if (piece.width() == 0 || piece.height() == 0) continue;
      if (pieces.size() == MOST_PIECES) return {};
      pieces.push_back(piece);
    }
  return pieces;
}

// Whether the next piece p begins another character than that of r.
bool begins_next(const PIECE& r, const PIECE& p) {
  const bool overlap = p.top <= r.bottom && r.top <= p.bottom;
  const i32 gap = std::max(p.top - r.bottom, r.top - p.bottom);
  if (r.height() <= p.height()) {
    const bool above = p.rows() <= r.rows(), near = 3 * p.left <= 2 * r.left + r.right;
    const bool low = 2 * r.bottom + 1 >= p.rows();
    const bool belongs = !above && near && overlap && low && r.columns() <= p.columns();
    return (!above && !near) || (overlap && above) || (overlap && low && !belongs) ||
           (!overlap && (3 * r.height() + 2 > p.width() + p.height() || gap > std::max(p.width(), p.height())));
  }
  const bool above = r.rows() <= p.rows();
  if (!above && 3 * r.left > p.right + 2 * p.left) return true;
  if (overlap) return above || (2 * p.bottom + 1 >= r.rows() && p.columns() > r.columns());
  return 3 * p.height() + 2 > r.width() + r.height() || gap > std::max(r.width(), r.height());
}

}  // namespace

bool vp_trace_pieces(const SPLIT_GLYPH& glyph) {
  const std::optional<std::vector<PIECE>> pieces = find_pieces(glyph);
  if (!pieces || pieces->empty()) return false;
  int characters = 1;
  const PIECE* reference = &pieces->front();
  for (const PIECE& piece : std::span(*pieces).subspan(1)) {
    if (begins_next(*reference, piece)) {
      ++characters;
      reference = &piece;
    } else if (reference->height() <= piece.height()) {
      reference = &piece;
    }
  }
  return characters == 2;
}

}  // namespace zenk
