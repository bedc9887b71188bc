// The classifier by shape rules: each character has rules of its own, made of measures of the letter's profiles.
//
// A letter that nobody knows is put to the rules again, mended in several ways (`altered_glyphs`).
//
// Off by default: `sisits_debug_control` starts it.
#pragma once

#include "Engine/classifiers/sisits/altered_glyphs.h"
#include "Engine/classifiers/sisits/class_dispatcher.h"

namespace zenk {

struct LETTER_PICTURE {
  i32 width = 0, height = 0, stride = 0;
  const u8* rows = nullptr;  // a bit a pixel, 1 for ink, the first in the highest bit
};
// False for a picture without ink, or one that is too long to be a letter.
bool glyph_from_bitmap(GLYPH_VIEWS& views, const LETTER_PICTURE& picture);

SISITS_RESULT sisits_classify(const LETTER_PICTURE& picture, LETTER_ORIGIN origin = {});

}  // namespace zenk
