// Letters are made of strokes that are thicker than a scratch, or shorter. So of each piece of ink that is far larger
// than a letter, what is thin and long goes.
#include "host/scan/scratches.h"

#include <algorithm>
#include <memory>

#include "host/image/ink_labels.h"
#include "host/image/leptonica_bridge.h"

namespace zenk {
namespace {

// Parts of an inch.
constexpr i32 LARGE = 3;      // pieces of ink
constexpr i32 THICK = 100;    // strokes of letters
constexpr i32 LONG = 25;      // thin strokes that no letter has
constexpr i32 STRAIGHT = 25;  // what runs so far along a row or a column leans no more than a rule
constexpr i32 LEAST_LETTER = 25, LARGEST_LETTER = 4;

struct BoxesDeleter {
  void operator()(BOXA* boxes) const { boxaDestroy(&boxes); }
};
using BoxesPtr = std::unique_ptr<BOXA, BoxesDeleter>;

// Thin and long like a scratch, but level or upright.
bool is_rule(i32 width, i32 height) {
  constexpr i32 LEANING = 20;
  return std::min(width, height) * LEANING <= std::max(width, height);
}

bool is_scratch(i32 width, i32 height, i32 resolution) {
  return std::max(width, height) * LONG > resolution && std::min(width, height) * THICK > resolution &&
         !is_rule(width, height);
}

// Rules that cross are one piece, as wide as high. Nearly all of it runs along rows and columns.
bool is_grid(PIX* stroke, PIX* level, i32 x, i32 y) {
  constexpr i32 NEARLY_ALL = 80;  // percent
  l_int32 all = 0, along = 0;
  const PixPtr same(pixCopy(nullptr, stroke));
  if (!same) return false;
  pixRasterop(same.get(), 0, 0, pixGetWidth(stroke), pixGetHeight(stroke), PIX_SRC & PIX_DST, level, x, y);
  pixCountPixels(stroke, &all, nullptr);
  pixCountPixels(same.get(), &along, nullptr);
  return 100 * i64{along} >= NEARLY_ALL * i64{all};
}

// The thin long strokes of a piece.
PixPtr scratches_of(PIX* piece, i32 resolution) {
  const i32 thick = std::max((resolution + THICK / 2) / THICK, 2);
  const PixPtr framed(pixAddBorder(piece, thick, 0));
  const PixPtr strokes(framed ? pixOpenBrick(nullptr, framed.get(), thick, thick) : nullptr);
  const PixPtr around(strokes ? pixDilateBrick(nullptr, strokes.get(), 3, 3) : nullptr);
  const PixPtr thin(around ? pixSubtract(nullptr, framed.get(), around.get()) : nullptr);
  const i32 straight = std::max(resolution / STRAIGHT, 3);
  const PixPtr rows(thin ? pixOpenBrick(nullptr, thin.get(), straight, 1) : nullptr);
  const PixPtr columns(rows ? pixOpenBrick(nullptr, thin.get(), 1, straight) : nullptr);
  const PixPtr level(columns ? pixOr(nullptr, rows.get(), columns.get()) : nullptr);
  PIXA* pieces = nullptr;
  const BoxesPtr boxes(level ? pixConnComp(thin.get(), &pieces, 8) : nullptr);
  PixPtr found(boxes ? pixCreateTemplate(piece) : nullptr);
  for (i32 i = 0; found && i < boxaGetCount(boxes.get()); ++i) {
    i32 x = 0, y = 0, width = 0, height = 0;
    boxaGetBoxGeometry(boxes.get(), i, &x, &y, &width, &height);
    if (!is_scratch(width, height, resolution)) continue;
    const PixPtr scratch(pixaGetPix(pieces, i, L_CLONE));
    if (is_grid(scratch.get(), level.get(), x, y)) continue;
    pixRasterop(found.get(), x - thick, y - thick, width, height, PIX_SRC | PIX_DST, scratch.get(), 0, 0);
  }
  pixaDestroy(&pieces);
  return found;
}

// Whether most of the ink falls into letters: else it is a drawing, or handwriting.
bool is_print(PIX* rest, i32 resolution) {
  const BoxesPtr boxes(pixConnCompBB(rest, 8));
  i32 letters = 0, others = 0;
  for (i32 i = 0; boxes && i < boxaGetCount(boxes.get()); ++i) {
    i32 width = 0, height = 0;
    boxaGetBoxGeometry(boxes.get(), i, nullptr, nullptr, &width, &height);
    if (height * LEAST_LETTER < resolution) continue;
    ++(std::max(width, height) * LARGEST_LETTER < resolution ? letters : others);
  }
  return letters > 2 * others;
}

}  // namespace

bool remove_scratches(CImage& bw, i32 resolution) {
  constexpr f32 PICTURE = 0.25f;  // or a large letter: so much ink is none of a line of text
  const INK_LABELS pieces(bw);
  for (u32 number = 0; number < pieces.piece_limit(); ++number) {
    const tagRECT box = pieces.box(number);
    if (!pieces.is_piece(number) || std::max(box.width(), box.height()) * LARGE < resolution ||
        is_rule(box.width(), box.height()))
      continue;
    const PixPtr area = to_pix(bw, &box);
    l_float32 ink = 0;
    if (area) pixForegroundFraction(area.get(), &ink);
    if (ink > PICTURE) continue;
    CImage alone;
    const PixPtr piece = area && pieces.draw_piece(number, alone) ? to_pix(alone) : nullptr;
    const PixPtr scratches(piece ? scratches_of(piece.get(), resolution) : nullptr);
    const PixPtr rest(scratches ? pixSubtract(nullptr, piece.get(), scratches.get()) : nullptr);
    if (!rest) return false;
    if (!is_print(rest.get(), resolution)) continue;
    CImage clean;
    pixSubtract(area.get(), area.get(), scratches.get());
    if (!from_pix(area.get(), clean) ||
        !bw.CopyRect(clean, nullptr, {static_cast<i16>(box.left), static_cast<i16>(box.top)}))
      return false;
  }
  return true;
}

}  // namespace zenk
