/*
 * Packs a picture of one bit a pixel into a glyph of one word a row, shrunk by powers of two where
 * it is too large, and puts it to the shape rules; altered forms are offered only when the glyph
 * itself gets no code.
 */
#include "Engine/classifiers/sisits/sisits_classifier.h"

#include "host/base/bit_rows.h"

namespace zenk {

bool glyph_from_bitmap(GLYPH_VIEWS& views, const LETTER_PICTURE& picture) {
  GLYPH_PROFILES& glyph = views.upright;
  if (picture.width > MAX_IMAGE_SIDE || !glyph_set_size(glyph, picture.height, picture.width)) return false;
  // Rows of a shrunk picture are or-ed together below, so they must start empty.
  std::fill_n(glyph.bits.begin(), glyph.height, 0);
  u64 words[MAX_ROW_WORDS];
  for (i32 y = 0; y < picture.height; ++y) {
    read_bits(picture.rows + static_cast<std::ptrdiff_t>(y) * picture.stride, 0, picture.width, words);
    u64& row = glyph.bits[y >> glyph.level];
    if (glyph.level == 0) {
      row = words[0];
      continue;
    }
    // Pixels that are joined keep any ink: thin strokes last.
    for_each_run(words, words_for(picture.width), [&](i32 from, i32 to) {
      // At level 1 a run from 4 up to but not including 8 sets columns 2 to 3, counted from the
      // highest bit.
      row |= ~u64{0} >> (from >> glyph.level) & ~u64{0} << (GLYPH_SIDE - 1 - ((to - 1) >> glyph.level));
      return true;
    });
  }
  return glyph_views_build(views);
}

SISITS_RESULT sisits_classify(const LETTER_PICTURE& picture, LETTER_ORIGIN origin) {
  GLYPH_VIEWS glyph;
  SISITS_RESULT result;
  if (!glyph_from_bitmap(glyph, picture)) return result;
  const auto knows = [&](const GLYPH_VIEWS& form) {
    result = sisits_dispatch(form);
    return result.code != 0;
  };
  if (!knows(glyph)) try_altered_glyphs(glyph, origin, knows);
  return result;
}

}  // namespace zenk
