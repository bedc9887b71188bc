// What words show of their font, gathered in its statistics.
//
// Tentative samples stand for what was expected and not measured; the first real one drops them. Fonts that turn out to
// be one are merged: the later one then points to its representative and keeps its place until all are numbered anew.
#pragma once

#include "Core/ocrclass/characters/font_statistics.h"
#include "Engine/words/fonts/font_word.h"
#include "host/base/types.h"

namespace zenk {

void fontstat_entry_add(FONT_MEASURE& measure, f64 value, bool tentative = false);
void fontstat_entry_merge(FONT_MEASURE& target, const FONT_MEASURE& source);

// Adds the letters of a word that measures `line`.
void fontstat_add_word(FONTSTAT& font, const FONT_WORD& word, const TEXT_HEIGHTS& line);
void fontstat_add_widths(FONTSTAT& font, const WORD_REC& word, const LangPack& pack, const POLY_REGN& region);
void fontstat_table_class_widths(FONTSTAT_TABLE& table);  // settles class_width from these samples

inline bool is_root(const FONTSTAT& font) { return !font.representative; }
inline i32 letter_count(const FONTSTAT& font) { return font.serif + font.no_serif + font.other; }
FONTSTAT& fontstat_root(FONTSTAT& font);
void fontstat_merge(FONTSTAT& target, FONTSTAT& source);

// Of a class of letters; `count` 0 when the font has not seen it.
FONT_MEASURE fontstat_class_boldness(const FONTSTAT& font, i32 dense_class);
FONT_MEASURE fontstat_class_drift(const FONTSTAT& font, i32 dense_class);

TEXT_HEIGHTS fontstat_rounded_heights(const FONTSTAT& font);
bool fontstat_heights_overlap(const FONTSTAT& a, const FONTSTAT& b);
void fontstat_reconcile_heights(FONTSTAT& font);

// Bold, light or undecided, by the thickness of the strokes against the height of the letters.
f32 fontstat_stroke_ratio_sq(const FONTSTAT& font);
void fontstat_boldness_vote(FONTSTAT& font);
void fontstat_boldness_default(FONTSTAT& font);
inline constexpr f32 BOLD_FROM = 19, LIGHT_UP_TO = 13;  // of fontstat_stroke_ratio_sq

}  // namespace zenk
