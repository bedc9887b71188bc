// How well a word's strokes are those of a font.
//
// Every letter votes: its ink, with what the print is darker or lighter at that place, against that of its class in the
// font. Where few classes are known, the width of all strokes joins in.
#pragma once

#include "Engine/words/fonts/font_record.h"
#include "Engine/words/fonts/word_heights.h"

namespace zenk {

// What is known of a word when fonts are compared with it.
struct WORD_IN_PRINT {
  const WORD_REC& word;
  const WORD_ALT& alternative;
  WORD_HEIGHTS& heights;
  const MEASURED_WORD& measured;
  f32 drift;  // local stroke offset, pixels for each step of outline
  const LangPack& pack;
  const POLY_REGN& region;
  i32 italic = 0;               // its italic vote
  bool is_letter_like = false;  // the mark of its first clump
};

struct BOLDNESS_VOTES {
  i32 disagree = 0, agree = 0, neutral = 0, no_data = 0;
  f32 drift = 0;  // by which the letters that agree differ
};
BOLDNESS_VOTES fontmgr_class_boldness_votes(const WORD_IN_PRINT& word, const FONT_RECORD& font);

// The misfit: 2 and more do not fit, below 0 fits.
i32 fontmgr_word_font_score(const WORD_IN_PRINT& word, const FONT_RECORD& font);

bool fontmgr_italic_conflict(const WORD_IN_PRINT& word, const FONTSTAT& font);
bool fontmgr_mark_conflict(const WORD_IN_PRINT& word, const FONTSTAT& font);
// All letters have serifs, or all have none, and so has the font.
bool fontmgr_serif_uniform(const WORD_IN_PRINT& word, const FONTSTAT& font);

// The best of those that fit; null without any. The first one wins over equals.
FONT_RECORD* fontmgr_best_font_in_list(const WORD_IN_PRINT& word, const FONT_LIST& fonts);
// The same among fonts that agree in serifs and score above `threshold`. `italic_hint`: above or below 0, the fonts
// that lean the other way do not count.
FONT_RECORD* fontmgr_best_font_in_table(const WORD_IN_PRINT& word, i32 threshold, i32 italic_hint,
                                        const FONT_LIST& fonts);

}  // namespace zenk
