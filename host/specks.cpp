// Removing specks: ink and holes that are no larger than a few pixels either way.
#include <algorithm>

#include "host/bit_rows.h"
#include "host/image_ops.h"

namespace zenk {
namespace {

enum SpeckKind { INK_SPECKS = 1, PAPER_SPECKS = 2 };
constexpr i32 LARGEST_SPECK = 64;  // pixels; the rows of a speck are words

// Inverts what a contour encloses, which for ink is the ink with its holes, for a hole the paper with its islands.
void fill(CImage& image, const ContourTree& tree, const Contour& c, bool ink) {
  u64 rows[LARGEST_SPECK] = {};
  i32 x = c.start_x - c.box.x0, y = c.box.height();
  for (u32 i = 0; i < c.steps; ++i) {
    const int code = tree.code(c, i);
    // Every vertical step changes the side for all pixels to its right.
    if (code == 1) --y;
    if (code == 1 || code == 3) rows[y] ^= x < 64 ? ~u64{0} >> x : 0;
    if (code == 3) ++y;
    x += (code == 0) - (code == 2);
  }
  for (y = 0; y < c.box.height(); ++y) {
    u64 old;
    read_bits(image.row(c.box.y0 + y), c.box.x0, c.box.width(), &old);
    old = ink ? old | rows[y] : old & ~rows[y];
    write_bits(image.row(c.box.y0 + y), c.box.x0, c.box.width(), &old);
  }
}

void remove_specks(CImage& image, const tagRECT& area, bool holes, i32 size) {
  const I2BOX box = to_box(area);
  const ContourTree tree = ImageSegmentContour(PIXELS(image), &box);
  for (const Contour& c : tree.contours) {
    // What the area cuts may be large outside.
    const bool is_cut = (c.box.x0 == area.left && area.left > 0) || (c.box.y0 == area.top && area.top > 0) ||
                        (c.box.x1 == area.right && area.right < image.width) ||
                        (c.box.y1 == area.bottom && area.bottom < image.height);
    if (c.hole == holes && !is_cut && c.box.width() <= size && c.box.height() <= size) fill(image, tree, c, holes);
  }
}

}  // namespace

RECERR DespecklePepperSalt(CImage& image, const tagRECT* area, int kind, int n) {
  const tagRECT cut = area ? intersection(*area, image.bounds()) : image.bounds();
  if (image.empty() || image.bpp != 1 || cut.is_empty()) return SetImgErrorCode(ERR_NO_IMAGE);
  const i32 size = std::min(n, LARGEST_SPECK);
  if (kind & INK_SPECKS) remove_specks(image, cut, false, size);
  if (kind & PAPER_SPECKS) remove_specks(image, cut, true, size);
  return ERR_OK;
}

}  // namespace zenk
