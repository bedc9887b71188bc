/*
 * Turns the runs of a glyph's parts into a new picture of the glyph's box; ink outside the box is
 * neither painted nor counted.
 */
#include "Engine/classifiers/zlv/records/glyph_context.h"

#include <algorithm>

namespace zenk {

void zlv_image_from_runs(ZLV_GLYPH_CONTEXT& glyph, ZLV_IMAGE& image) {
  image = ZLV_IMAGE(glyph.width(), glyph.height());
  glyph.ink = 0;
  u8 number = 0;
  for (const ZLV_GLYPH_PART& part : glyph.parts) {
    // Held at 255, as the next number would wrap to 0 in a byte.
    number = static_cast<u8>(std::min(number + 1, 255));
    for (const ZLV_RUN& run : part.runs) {
      if (run.row < glyph.top || run.row > glyph.bottom) continue;
      // With a box from 10 to 19, a run from 8 to 12 gives first 0 and count 3.
      const i32 first = std::max(run.first, glyph.left) - glyph.left;
      const i32 count = std::min(run.last, glyph.right) - glyph.left + 1 - first;
      if (count <= 0) continue;
      std::fill_n(image.row(run.row - glyph.top) + first, count, number);
      glyph.ink += count;
    }
  }
}

}  // namespace zenk
