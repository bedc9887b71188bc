// What gap to expect between two letters: inside a word, and between words.
//
// The fonts of the page know their usual gaps; the language pack knows how much single pairs of characters deviate.
#pragma once

#include <optional>

#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "host/base/types.h"

namespace zenk {

struct LETTER_REC;
struct POLY_REGN;

// A letter beside the gap, as which character it is read, and its word.
struct GAP_SIDE {
  const CHOICE& choice;
  const LETTER_REC& letter;
  const WORD_ALT& word;
};

struct GAP_SCORE {
  f64 threshold = 0;  // wider gaps are spaces
  f32 pair_gap = 0;   // by which the pair's gap differs from the usual one
  f32 space_mean = 0, space_spread = 0;
  f32 letter_mean = 0, letter_spread = 0;
};
// `pitch` of digits, 0 none; `fixed_gap` between letters, 0 none. Nothing when the page has no font for the letters.
std::optional<GAP_SCORE> gap_score(const LangPack& pack, const GAP_SIDE& left, const GAP_SIDE& right,
                                   const POLY_REGN& region, f32 pitch, f32 fixed_gap);

// The gap between two letters in pixels, along their strokes where both fonts are italic.
i32 gap_with_slant(const LETTER_REC& left, i32 left_font, const LETTER_REC& right, i32 right_font,
                   const DLIST<CLUMP>& clumps);

// The gap without what is peculiar to the pair. `scale`: width of a space in the font. `digits`: digits have a pitch.
f32 gap_class_pair(const LangPack& pack, f32 gap, f32 scale, bool italic, const CHOICE& left, const CHOICE& right,
                   bool digits);
// The scale at which the pair would have this gap.
f32 gap_class_mean(const LangPack& pack, f32 gap, bool italic, const CHOICE& left, const CHOICE& right);

// The font's digit pitch, when the run of digits that begins with a letter of the region's chosen words keeps it; else
// 0.
f32 lp_digit_pitch(const POLY_REGN& region, int word_index, int letter_index, i32 font);

struct LETTER_WIDTH {
  f32 mean = 0;  // 0 unknown
  f32 spread = 0;
};
LETTER_WIDTH lp_letter_width(const LangPack& pack, const CHOICE& choice, const WORD_ALT* word);

// From centre to centre; a '1' has its own at its stroke, but not in `boxes`.
struct CENTRE_DISTANCE {
  f64 strokes = 0, boxes = 0;
};
CENTRE_DISTANCE letter_centre_distance(const LETTER_REC& left, const CHOICE& left_choice, const LETTER_REC& right,
                                       const CHOICE& right_choice, const DLIST<CLUMP>& clumps);

}  // namespace zenk
