// Dots of print are all of one size, and the gaps in a stroke are narrower than a dot. So closing such gaps turns the
// dots into pieces as large as letters. Dots of a halftone join to fields, and dust stays dust.
#include "host/scan/printed_dots.h"
#include "host/image/ink_bricks.h"

#include <algorithm>
#include <cstdlib>
#include <new>
#include <string>
#include <vector>

#include "host/image/ink_labels.h"
#include "host/image/leptonica_bridge.h"

namespace zenk {
namespace {

struct PieceSize {
  i32 width, height;

  i32 longest() const { return std::max(width, height); }
  i32 thickness() const { return std::min(width, height); }
};

std::vector<PieceSize> pieces_of(PIX* pix) {
  CImage bits;
  if (!from_pix(pix, bits)) throw std::bad_alloc();
  std::vector<PieceSize> pieces;
  for (const tagRECT& box : INK_LABELS::boxes_of(bits)) pieces.push_back({box.width(), box.height()});
  return pieces;
}

constexpr std::size_t ENOUGH_DOTS = 500;

// The usual width of a dot; 0 when the pieces are not mostly dots of one size, or short rows of such that touch.
i32 dot_size(std::vector<PieceSize> pieces, i32 resolution) {
  constexpr i32 LARGEST_DOTS_PER_INCH = 36;
  if (pieces.size() < ENOUGH_DOTS) return 0;
  // Up to five of six pieces may be rows of dots.
  const auto single = pieces.begin() + static_cast<std::ptrdiff_t>(pieces.size() / 6);
  std::ranges::nth_element(pieces, single, {}, &PieceSize::longest);
  const i32 size = single->longest(), margin = std::max(size / 4, 1);
  if (size * LARGEST_DOTS_PER_INCH > resolution) return 0;
  const auto dots = std::ranges::count_if(
      pieces, [&](const PieceSize& piece) { return std::abs(piece.thickness() - size) <= margin; });
  return 2 * dots > std::ssize(pieces) ? size : 0;
}

// Fills gaps of up to `gap` pixels along one diagonal.
PixPtr close_diagonal(PIX* pix, i32 gap, bool rises) {
  const i32 side = gap + 1;
  std::string pattern;
  for (i32 y = 0; y < side; ++y)
    for (i32 x = 0; x < side; ++x) {
      const bool is_hit = x == (rises ? side - 1 - y : y), is_origin = x == side / 2 && y == side / 2;
      pattern += is_hit ? (is_origin ? 'X' : 'x') : (is_origin ? 'C' : ' ');
    }
  SEL* sel = selCreateFromString(pattern.c_str(), side, side, nullptr);
  PixPtr closed(sel ? pixCloseSafe(nullptr, pix, sel) : nullptr);
  selDestroy(&sel);
  return closed;
}

PixPtr join_dots(PIX* pix, i32 dot) {
  const i32 gap = std::max((3 * dot + 2) / 4, 1);  // a column without dots is wider
  PixPtr joined = close_ink(pix, gap + 1, 1);
  for (const PixPtr& closed :
       {close_ink(pix, 1, gap + 1), close_diagonal(pix, gap, false), close_diagonal(pix, gap, true)}) {
    if (!joined || !closed) throw std::bad_alloc();
    pixOr(joined.get(), joined.get(), closed.get());
  }
  return joined;
}

// Whether most of the dots have come together to pieces as large as letters, and not to a field, nor stayed alone.
bool are_letters(PIX* joined, PIX* pix, std::size_t dots, i32 dot) {
  constexpr i32 LOWEST = 4, LARGEST = 20;  // dots
  constexpr std::size_t DOTS_EACH = 2;
  const PixPtr small(
      pixSelectBySize(joined, LARGEST * dot, LARGEST * dot, 8, L_SELECT_IF_BOTH, L_SELECT_IF_LTE, nullptr));
  const PixPtr letters(
      small ? pixSelectBySize(small.get(), 0, LOWEST * dot, 8, L_SELECT_HEIGHT, L_SELECT_IF_GTE, nullptr) : nullptr);
  const PixPtr inside(letters ? pixAnd(nullptr, letters.get(), pix) : nullptr);
  if (!inside) throw std::bad_alloc();
  const std::size_t dots_inside = pieces_of(inside.get()).size();
  return 4 * dots_inside > 3 * dots && dots_inside > DOTS_EACH * pieces_of(letters.get()).size();
}

// The page with its dots joined; null when it is not printed with them.
PixPtr strokes_of_dots(PIX* pix, const std::vector<PieceSize>& pieces, i32 resolution) {
  const i32 size = dot_size(pieces, resolution);
  if (size == 0) return nullptr;
  PixPtr joined = join_dots(pix, size);
  return are_letters(joined.get(), pix, pieces.size(), size) ? std::move(joined) : nullptr;
}

// Most pages are printed otherwise, and any part with enough on it shows that.
bool shows_other_print(PIX* pix, i32 resolution) {
  constexpr i32 PARTS = 8;
  const i32 height = pixGetHeight(pix) / PARTS;
  if (height == 0) return false;
  BOX* box = boxCreate(0, pixGetHeight(pix) / 2 - height / 2, pixGetWidth(pix), height);
  const PixPtr part(pixClipRectangle(pix, box, nullptr));
  boxDestroy(&box);
  if (!part) throw std::bad_alloc();
  const std::vector<PieceSize> pieces = pieces_of(part.get());
  return pieces.size() >= ENOUGH_DOTS && !strokes_of_dots(part.get(), pieces, resolution);
}

}  // namespace

bool join_printed_dots(CImage& image, i32 resolution) {
  const PixPtr pix = to_pix(image);
  if (!pix) throw std::bad_alloc();
  if (shows_other_print(pix.get(), resolution)) return false;
  const PixPtr joined = strokes_of_dots(pix.get(), pieces_of(pix.get()), resolution);
  if (!joined) return false;
  CImage strokes;
  if (!from_pix(joined.get(), strokes)) throw std::bad_alloc();
  image.CopyRect(strokes, nullptr, {});
  return true;
}

}  // namespace zenk
