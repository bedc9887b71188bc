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
  glyph.height = letter.height, glyph.width = letter.width, glyph.level = 0;
  if (glyph.height <= 0 || glyph.width <= 0) return false;
  for (; glyph.height >= GLYPH_SIDE || glyph.width >= GLYPH_SIDE; ++glyph.level) {
    if (glyph.height == 1 || glyph.width == 1) return false;
    glyph.height = (glyph.height + 1) / 2, glyph.width = (glyph.width + 1) / 2;
  }
  for (i32 row = 0; row < glyph.height; ++row)
    glyph.bits[row] = bits_rows_halve_copy(image, letter, letter.top + (row << glyph.level), glyph.level);
  return glyph_views_build(views);
}

bool glyph_views_build(GLYPH_VIEWS& views) {
  if (!glyph_crop_to_ink(views.upright)) return false;
  views.across = glyph_transpose(views.upright);
  glyph_profiles_build(views.upright);
  glyph_profiles_build(views.across);
  return true;
}

GLYPH_VIEWS straightened(const GLYPH_VIEWS& views, i32 slant) {
  GLYPH_VIEWS upright{.upright = glyph_shear(views.upright, slant), .across = {}};
  glyph_views_build(upright);
  return upright;
}

}  // namespace zenk
