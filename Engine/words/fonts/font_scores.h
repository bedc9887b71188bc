// How well a word's strokes are those of a font.
//
// Every letter votes: its ink, with what the print is darker or lighter at that place, against that of its class in the
// font. Where few classes are known, the width of all strokes joins in.
#pragma once

#include "Core/ocrclass/characters/font_statistics.h"
#include "Engine/words/fonts/font_word.h"

namespace zenk {

struct BOLDNESS_VOTES {
  i32 disagree = 0, agree = 0, neutral = 0, no_data = 0;
  f32 drift = 0;  // by which the letters that agree differ
};
BOLDNESS_VOTES fontmgr_class_boldness_votes(const FONT_WORD& word, const FONTSTAT& font, f32 drift);
i32 fontmgr_stroke_width_votes(const FONT_WORD& word, const FONTSTAT& font);  // disagreement minus agreement
// Whether the strokes of the tall letters could be those of the font at all.
bool fontmgr_stroke_ratio_test(const FONT_WORD& word, const FONTSTAT& font);

// The misfit: 2 and more do not fit, below 0 fits.
i32 fontmgr_word_font_score(const FONT_WORD& word, const FONTSTAT& font);

// Votes for italic type: a word or font without one agrees with all.
bool fontmgr_italic_conflict(const FONT_WORD& word, const FONTSTAT& font);
bool fontmgr_italic_agrees(const FONT_WORD& word, const FONTSTAT& font);  // a font must have a vote, too
bool fontmgr_italic_compatible(const FONTSTAT& a, const FONTSTAT& b);
bool fontmgr_mark_conflict(const FONT_WORD& word, const FONTSTAT& font);
// All letters have serifs, or all have none, and so has the font.
bool fontmgr_serif_uniform(const FONT_WORD& word, const FONTSTAT& font);

// The best of those that fit; null without any. The first one wins over equals.
FONTSTAT* fontmgr_best_font_in_list(FONT_WORD& word, const FONT_LIST& fonts);
// The same among fonts that agree in serifs and score above `threshold`. `italic_hint`: above or below 0, the fonts
// that lean the other way do not count.
FONTSTAT* fontmgr_best_font_in_table(FONT_WORD& word, i32 threshold, i32 italic_hint, const FONTSTAT_TABLE& table);
constexpr bool opposite(i32 a, i32 b) { return (a > 0 && b < 0) || (a < 0 && b > 0); }

}  // namespace zenk
