// How tall the letters of a word are, and whether these heights are those of a font.
//
// The levels that a word got from its line may be wrong, in a word of capitals or of another size. So the heights that
// its letters themselves suggest are tried as well, and those win under which most letters stand where they should.
#pragma once

#include <limits>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Engine/words/fonts/font_word.h"

namespace zenk {

// Measures the word: `heights` and `cost`.
void fontmgr_word_heights(FONT_WORD& word);

// What the letters cost under these heights. `base`: of the line, or each letter's own.
inline constexpr i32 OWN_BASE = std::numeric_limits<i32>::max();
HEIGHT_COST fontmgr_height_cost(const FONT_WORD& word, i32 base, i32 x, i32 size, i32 descender);
HEIGHT_COST fontmgr_height_cost_cached(FONT_WORD& word, i32 base, i32 x, i32 size, i32 descender);

// Corrects the case of the word's candidates where only one fits.
void fontmgr_case_repair(FONT_WORD& word, i32 base, const TEXT_HEIGHTS& heights);

// Whether the word does not have the font's rounded heights.
bool fontmgr_word_misfits_font(FONT_WORD& word, const FONTSTAT& font);
// Whether it fits its statistics.
bool fontmgr_word_fits_font_stats(FONT_WORD& word, const FONTSTAT& font);
// Heights that differ clearly from the font's become the font's: its letters are of that size.
void fontmgr_snap_word_heights(const FONTSTAT& font, TEXT_HEIGHTS& word);

}  // namespace zenk
