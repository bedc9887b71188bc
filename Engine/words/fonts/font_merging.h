// Fonts that were found apart and are one, and which of them are bold.
#pragma once

#include "Engine/words/fonts/font_record.h"

namespace zenk {

// Merges the font at `place` into the one before it that is most like it. Whether there is one. With `strict` the local
// darkness of the print may explain part of a difference.
bool fontmgr_merge_font(std::size_t place, bool strict, const LangPack& pack, FONT_LIST& fonts);

// Above 0: their letters have the same thickness, class by class; below 0: they have not; 0: nobody knows.
int fontmgr_class_boldness_compare(const FONT_RECORD& a, const FONT_RECORD& b, bool strict, const LangPack& pack);

// Sets the votes so that every bold font is clearly heavier than every light one.
void fontmgr_unify_boldness(FONT_LIST& fonts);

}  // namespace zenk
