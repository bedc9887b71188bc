/*
 * Builds a letter's profiles from its upright bitmap and from a transposed copy, so that code
 * written for rows also serves columns.
 */
#include "Engine/classifiers/glyphs/glyph_views.h"

namespace zenk {

bool glyph_views_build(GLYPH_VIEWS& views) {
  if (!glyph_crop(views.upright)) return false;
  // Transposed only after the crop, so both bitmaps cover the same box of ink.
  views.across = glyph_transpose(views.upright);
  glyph_profiles_build(views.upright);
  glyph_profiles_build(views.across);
  return true;
}

GLYPH_VIEWS straightened(const GLYPH_VIEWS& views, i32 slant) {
  GLYPH_VIEWS upright{.upright = glyph_shear(views.upright, slant),
                      .across = {},
                      .before_erosion = views.before_erosion,
                      .top_gap_closed = views.top_gap_closed,
                      .bottom_gap_closed = views.bottom_gap_closed,
                      .right_gap_closed = views.right_gap_closed};
  glyph_views_build(upright);
  return upright;
}

}  // namespace zenk
