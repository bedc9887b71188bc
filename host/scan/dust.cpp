#include "host/scan/dust.h"

#include <iterator>
#include <memory>
#include <utility>

#include "host/image/image_ops.h"
#include "host/image/ink_labels.h"
#include "host/image/leptonica_bridge.h"
#include "host/scan/specks.h"

namespace zenk {
namespace {

// The pixels whose 3 x 3 neighbourhood looks like the pattern: "x" ink, "o" paper, in capitals at the pixel itself.
PixPtr matching(PIX* bw, const char* pattern) {
  SEL* sel = selCreateFromString(pattern, 3, 3, nullptr);
  PixPtr found(sel ? pixHMT(nullptr, bw, sel) : nullptr);
  selDestroy(&sel);
  return found;
}

// Of ink and of paper, all at once: there can be millions.
bool remove_single_pixels(CImage& bw) {
  const PixPtr pix = to_pix(bw), specks(pix ? matching(pix.get(), "ooooXoooo") : nullptr);
  const PixPtr rest(specks ? pixXor(nullptr, pix.get(), specks.get()) : nullptr);
  const PixPtr holes(rest ? matching(rest.get(), " x xOx x ") : nullptr);
  return holes && pixOr(rest.get(), rest.get(), holes.get()) && from_pix(rest.get(), bw);
}

i64 count_pieces(const CImage& bw) { return std::ssize(INK_LABELS::boxes_of(bw)); }

}  // namespace

bool remove_dust(CImage& bw, i32 largest, bool surely, bool (*stopped)()) {
  constexpr int INK = 1, MANY = 5;                // one of so many pieces is a single pixel
  const i32 as_large_as_stops = largest / 2 + 1;  // those of small print: there must be more specks than these
  const INK_PIECES counts = count_ink_pieces(bw);
  if (!surely && (MANY - 1) * counts.single <= counts.larger) return true;
  i64 pieces = count_pieces(bw);
  if (!surely && MANY * counts.single <= pieces) return true;
  if (!remove_single_pixels(bw)) return false;
  pieces -= counts.single;
  for (i32 size = 2; size <= largest; ++size) {
    const std::unique_ptr<CImage> clean(bw.Clone());
    if (!clean || DespecklePepperSalt(*clean, nullptr, INK, size, stopped)) return false;
    const i64 left = count_pieces(*clean);
    if ((!surely || size >= as_large_as_stops) && pieces < 2 * left) return true;
    bw = std::move(*clean), pieces = left;
  }
  return true;
}

}  // namespace zenk
