// A word as fonts are compared with it: its letters, how tall they stand and how black they are.
#pragma once

#include <optional>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/types.h"

namespace zenk {

struct CHOICE;
struct CLUMP;
struct LETTER_REC;
struct LangPack;

struct WORD_LETTER {
  CLUMP* clump;
  LETTER_REC* letter;  // of that clump alone
  CHOICE* choice;      // what it reads
  u16 code;
};
std::optional<WORD_LETTER> clump_letter(CLUMP& clump);  // nothing for a space, and where nothing was read
std::vector<WORD_LETTER> word_letters(const WORD_REC& word, const POLY_REGN& region);

struct FONT_LETTER : WORD_LETTER {
  i32 confidence;   // of its candidate
  f32 ink, length;  // pixels, and steps of outline, at least one
  // The mean width of its strokes; `drift`: by how much they are thicker here than elsewhere.
  f32 stroke_width(f32 drift = 0) const { return (ink + length * drift) / length; }
};

// Heights of a word or font in whole pixels, and which of them no letter shows.
struct TEXT_HEIGHTS {
  i32 x = 0, size = 0, descender = 0;
  bool no_x = false, no_size = false, no_descender = false;
};

// What it costs to say that a word has these heights: the letters that stand where they should not.
struct HEIGHT_COST {
  i32 x = 0, size = 0, descender = 0;
  i32 base = 0;  // the line's, or OWN_BASE
  i32 cost = 0;
  u32 evidence = 0;   // heights that letters show: word_heights.cpp
  i32 direction = 0;  // above 0: letters rise higher than they should
};

struct FONT_WORD {
  WORD_REC& word;
  const WORD_ALT& alternative;  // of this word alone
  const POLY_REGN& region;
  const LangPack& pack;
  std::vector<FONT_LETTER> letters;
  i32 italic_vote;                 // above 0 italic, below 0 upright
  bool is_letter_like;             // the mark of its first clump
  f32 drift = 0;                   // of the print where it stands: steps of outline are so much blacker there
  TEXT_HEIGHTS heights;            // once fontmgr_word_heights has measured it,
  i32 cost = 0;                    // and what they cost
  std::vector<HEIGHT_COST> tried;  // heights that have been asked for

  // The word must have clumps and an alternative.
  FONT_WORD(WORD_REC& word, const LangPack& pack, const POLY_REGN& region);
  bool shows_no_height() const { return heights.no_x && heights.no_size; }
};

// No letter or digit.
bool fontmgr_word_skipped(const FONT_WORD& word);

// Over its letters and digits; 0 without any.
struct STROKE_MEANS {
  f32 width = 0, filledness = 0;
};
STROKE_MEANS fontmgr_word_stroke_means(const FONT_WORD& word);

}  // namespace zenk
