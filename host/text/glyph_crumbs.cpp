#include "host/text/glyph_crumbs.h"

#include <algorithm>
#include <numeric>

namespace zenk {
namespace {

// For each pixel the number (from 1) of the piece that it belongs to, 0 for paper; and the pixels of each piece.
struct Pieces {
  std::vector<i32> piece_of, sizes{0};

  explicit Pieces(const LetterImage& glyph)
      : piece_of(static_cast<size_t>(glyph.width) * static_cast<size_t>(glyph.height)) {
    std::vector<i32> waiting;
    const auto visit = [&](i32 x, i32 y) {
      i32& piece = piece_of[static_cast<size_t>(y * glyph.width + x)];
      if (piece != 0 || !(glyph.rows[y * glyph.stride + x / 8] >> (7 - x % 8) & 1)) return;
      piece = static_cast<i32>(sizes.size());
      waiting.push_back(y * glyph.width + x);
    };
    for (i32 y = 0; y < glyph.height; ++y)
      for (i32 x = 0; x < glyph.width; ++x) {
        visit(x, y);
        if (waiting.empty()) continue;
        i32 size = 0;
        for (; !waiting.empty(); ++size) {
          const i32 column = waiting.back() % glyph.width, row = waiting.back() / glyph.width;
          waiting.pop_back();
          for (i32 b = std::max(0, row - 1); b <= std::min(glyph.height - 1, row + 1); ++b)
            for (i32 a = std::max(0, column - 1); a <= std::min(glyph.width - 1, column + 1); ++a) visit(a, b);
        }
        sizes.push_back(size);
      }
  }
};

}  // namespace

CleanGlyph::CleanGlyph(const LetterImage& glyph) {
  constexpr i32 CRUMB_SHARE = 20;  // a crumb has less than one part in so many of the ink
  const Pieces pieces(glyph);
  const i32 ink = std::accumulate(pieces.sizes.begin(), pieces.sizes.end(), 0);
  const auto is_crumb = [&](i32 size) { return size * CRUMB_SHARE < ink; };
  if (std::none_of(pieces.sizes.begin() + 1, pieces.sizes.end(), is_crumb)) return;
  const auto stays = [&](i32 x, i32 y) {
    const i32 piece = pieces.piece_of[static_cast<size_t>(y * glyph.width + x)];
    return piece != 0 && !is_crumb(pieces.sizes[static_cast<size_t>(piece)]);
  };
  i32 left = glyph.width, right = 0, top = glyph.height, bottom = 0;
  for (i32 y = 0; y < glyph.height; ++y)
    for (i32 x = 0; x < glyph.width; ++x)
      if (stays(x, y)) {
        left = std::min(left, x), right = std::max(right, x + 1);
        top = std::min(top, y), bottom = y + 1;
      }
  if (left >= right) return;  // nothing but crumbs
  const i32 stride = (right - left + 7) / 8;
  rows_.resize(static_cast<size_t>(stride) * static_cast<size_t>(bottom - top));
  for (i32 y = top; y < bottom; ++y)
    for (i32 x = left; x < right; ++x)
      if (stays(x, y))
        rows_[static_cast<size_t>((y - top) * stride + (x - left) / 8)] |= static_cast<u8>(0x80 >> (x - left) % 8);
  image_ = glyph;
  image_.width = right - left, image_.height = bottom - top, image_.stride = stride;
  image_.rows = rows_.data(), image_.baseline -= static_cast<f32>(top);
}

}  // namespace zenk
