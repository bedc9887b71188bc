// Dark bands with light letters: where a letter runs into the band's edge, the edge is drawn again.
//
// A light letter is a hole in its band. One that reaches the edge is a bay instead, and lost. So bands are looked for
// by a solid piece, as they have beside their text, and followed to both sides; their edges are straight but for such
// bays.
#include <algorithm>
#include <new>
#include <vector>

#include "host/image/image_ops.h"
#include "host/image/leptonica_bridge.h"

namespace zenk {
namespace {

constexpr i32 CELL = 8;  // pixels
constexpr f32 LEAST_INCHES = 0.13f, MOST_INCHES = 1;

bool is_ink(const CImage& bw, i32 x, i32 y) {
  return x >= 0 && y >= 0 && x < bw.width && y < bw.height && (bw.row(y)[x / 8] << x % 8 & 0x80);
}

// Solid pieces as large as the lowest band.
std::vector<tagRECT> find_solid_pieces(const CImage& bw, i32 resolution) {
  const PixPtr whole = to_pix(bw), solid(whole ? pixReduceRankBinaryCascade(whole.get(), 4, 4, 4, 0) : nullptr);
  const i32 least = std::max(static_cast<i32>(LEAST_INCHES * static_cast<f32>(resolution)) / CELL, 2);
  const PixPtr large(solid ? pixOpenBrick(nullptr, solid.get(), least, least) : nullptr);
  if (!large) throw std::bad_alloc();
  std::vector<tagRECT> pieces;
  l_int32 is_empty = 1;
  pixZero(large.get(), &is_empty);
  if (is_empty) return pieces;
  BOXA* boxes = pixConnCompBB(large.get(), 4);
  if (!boxes) throw std::bad_alloc();
  for (i32 i = 0; i < boxaGetCount(boxes); ++i) {
    i32 x = 0, y = 0, width = 0, height = 0;
    boxaGetBoxGeometry(boxes, i, &x, &y, &width, &height);
    pieces.push_back({x * CELL, y * CELL, (x + width) * CELL, (y + height) * CELL});
  }
  boxaDestroy(&boxes);
  return pieces;
}

// The row where the ink around a solid piece ends, above it (step -1) or below, in most columns.
i32 find_edge(const CImage& bw, const tagRECT& piece, i32 step) {
  std::vector<i32> ends;
  for (i32 x = piece.left; x < piece.right; x += CELL / 2) {
    i32 y = (piece.top + piece.bottom) / 2;
    while (is_ink(bw, x, y)) y += step;
    ends.push_back(y);
  }
  const auto middle = ends.begin() + static_cast<std::ptrdiff_t>(ends.size() / 2);
  std::nth_element(ends.begin(), middle, ends.end());
  return *middle;
}

// Where columns without any ink follow, as wide as a gap between words.
i32 find_end(const CImage& bw, const tagRECT& band, i32 from, i32 step) {
  i32 empty = 0, x = from;
  for (; x >= 0 && x < bw.width && empty < band.height() / 8; x += step) {
    bool has_ink = false;
    for (i32 y = band.top; y < band.bottom && !has_ink; y += 2) has_ink = is_ink(bw, x, y);
    empty = has_ink ? 0 : empty + 1;
  }
  return x - step * empty;
}

struct Bay {
  i32 from, to;  // columns
};

// The bays along an edge, whose row `inside` lies a little within the band and `outside` a little beyond it; none when
// that is no edge of a band.
std::vector<Bay> find_bays(const CImage& bw, const tagRECT& band, i32 inside, i32 outside) {
  constexpr f32 LEAST_EDGE = 0.6f;  // of the band's length
  std::vector<Bay> bays;
  i32 edge = 0;
  for (i32 x = band.left; x < band.right; ++x) {
    const bool is_dark = is_ink(bw, x, inside);
    edge += is_dark && !is_ink(bw, x, outside);
    if (is_dark) continue;
    if (bays.empty() || bays.back().to != x) bays.push_back({x, x});
    ++bays.back().to;
  }
  if (static_cast<f32>(edge) < LEAST_EDGE * static_cast<f32>(band.width())) return {};
  const auto is_no_letter = [&](const Bay& bay) {
    if (2 * (bay.to - bay.from) > 3 * band.height()) return true;
    for (i32 x = bay.from; x < bay.to; ++x) {  // a light rule parts the band
      i32 y = band.top;
      while (y < band.bottom && !is_ink(bw, x, y)) ++y;
      if (y == band.bottom) return true;
    }
    return false;
  };
  std::erase_if(bays, is_no_letter);
  return bays;
}

void draw(CImage& bw, const Bay& bay, i32 row) {
  constexpr i32 THICKNESS = 2;
  const tagRECT line{std::max(bay.from - 1, 0), std::max(row, 0), std::min(bay.to + 1, bw.width),
                     std::min(row + THICKNESS, bw.height)};
  bw.SetRect(&line);
}

void close_band(CImage& bw, const tagRECT& piece, i32 resolution) {
  constexpr i32 DEPTH = 2;  // pixels; edges are that rough
  tagRECT band = piece;
  band.top = find_edge(bw, piece, -1) + 1, band.bottom = find_edge(bw, piece, 1);
  const f32 inches = static_cast<f32>(band.height()) / static_cast<f32>(resolution);
  const bool is_stem = piece.width() < band.height();
  if (inches < LEAST_INCHES || inches > MOST_INCHES || is_stem) return;
  band.left = find_end(bw, band, piece.left, -1) + 1, band.right = find_end(bw, band, piece.right - 1, 1);
  if (band.width() < 3 * band.height()) return;
  const auto above = find_bays(bw, band, band.top + DEPTH, band.top - 1 - DEPTH);
  const auto below = find_bays(bw, band, band.bottom - 1 - DEPTH, band.bottom + DEPTH);
  for (const Bay& bay : above) draw(bw, bay, band.top - 1);
  for (const Bay& bay : below) draw(bw, bay, band.bottom - 1);
}

}  // namespace

RECERR CloseDarkBands(CImage& image) {
  constexpr i32 UNKNOWN_DPI = 300;
  if (image.empty() || image.bpp != 1) return SetImgErrorCode(ERR_NO_IMAGE);
  if (std::min(image.width, image.height) < 2 * CELL) return ERR_OK;  // too small for a band
  const i32 resolution = image.x_res > 0 ? image.x_res : UNKNOWN_DPI;
  try {
    for (const tagRECT& piece : find_solid_pieces(image, resolution)) close_band(image, piece, resolution);
    return ERR_OK;
  } catch (const std::bad_alloc&) {
    return SetImgErrorCode(ERR_NO_MEMORY);
  }
}

}  // namespace zenk
