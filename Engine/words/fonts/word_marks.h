// Small judgements on words: whether they are italic, numeric, with serifs; and which letters are the chosen ones.
#pragma once

#include <span>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/types.h"

namespace zenk {

// Above 0 italic, below 0 upright, 0 undecided.
i32 word_italic_vote(const WORD_ALT& word, const POLY_REGN& region);
// Set or clear WORD_ALT::ITALIC and WORD_ALT::NUMERIC of every alternative. An undecided word is as the one before it.
void mark_italic_words(std::span<POLY_REGN* const> regions);
void mark_numeric_words(std::span<POLY_REGN* const> regions);

// Letters and digits of a word by their marks.
struct SERIF_COUNTS {
  int serif = 0, sans = 0, unmarked = 0;
};
SERIF_COUNTS word_serif_counts(const WORD_ALT& word, const POLY_REGN& region);

// Makes the alternatives that span the words up to each sure space.
void regions_make_span_alternatives(std::span<POLY_REGN* const> regions);
// Marks the letters (LETTER_REC::CHOSEN) and candidates (CHOICE::Opt) of the text that these alternatives make: up to
// kind 1 those of single words, else those that span up to a space of that kind.
void line_apply_mode(int kind, std::span<POLY_REGN* const> regions);

}  // namespace zenk
