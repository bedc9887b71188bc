#include "Engine/fcon/strokes/stroke_glyph.h"

#include "host/image/image_ops.h"

namespace zenk {
namespace {

// A row of the page, halved `level` times: each pixel stands for all that were joined in it.
u64 bits_rows_halve_copy(const PIXELS& image, const GALLEY_LETTER& letter, i32 y, i32 level) {
  constexpr i32 MOST_RUNS = 64;
  i16 runs[MOST_RUNS][2];
  const i32 count = GetRuns(image, y, letter.left, letter.right(), MOST_RUNS, runs);
  u64 row = 0;
  for (i32 i = 0; i < count; ++i) {
    const i32 from = (runs[i][0] - letter.left) >> level, to = (runs[i][1] - 1 - letter.left) >> level;
    row |= ~u64{0} >> from & ~u64{0} << (GLYPH_SIDE - 1 - to);
  }
  return row;
}

}  // namespace

bool stroke_glyph_build(GLYPH_VIEWS& views, const GALLEY_LETTER& letter, const PIXELS& image) {
  GLYPH_PROFILES& glyph = views.upright;
  if (!glyph_set_size(glyph, letter.height, letter.width)) return false;
  for (i32 row = 0; row < glyph.height; ++row)
    glyph.bits[row] = bits_rows_halve_copy(image, letter, letter.top + (row << glyph.level), glyph.level);
  return glyph_views_build(views);
}

}  // namespace zenk
