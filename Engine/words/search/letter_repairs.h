// Finds the doubtful letters of a word's reading, and proposes others for them.
//
// A letter is BAD when it may hold several characters or none, and DOUBTFUL when it may be a piece of one. What gets
// worse from pass to pass is what is left alone: early on only clear letters are trusted.
#pragma once

#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/chop/search/letter_chopping.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "host/base/types.h"

namespace zenk {

// 0 sure, 1 nearly, 2 doubtful, 3 bad.
int letter_suspicion_class(const CHOICE& choice, int pass, const LETTER_REC& letter);

void reading_clear_letter_marks(WORD_CHOICE& reading);
// Mark the letters of the reading; the word's watch says in which pass. The number of bad ones; 0 when some are
// doubtful, -1 when all are good or there is none.
int reading_mark_suspicious(const LangPack& pack, const WORD_ALT& word, WORD_CHOICE& reading);
// The same for marks that were set before: clears those of letters that turn out to be good.
int reading_recheck_letters(const LangPack& pack, const WORD_ALT& word, WORD_CHOICE& reading);
// Marks the letters that were not read, or as a thin character only. How many marks.
int reading_mark_rejects(const WORD_ALT& word, WORD_CHOICE& reading);

// Joins what is DOUBTFUL and cuts what is BAD. How many letters were made or cut; the reading must then be made anew,
// since letters of it may be gone.
int reading_rechop_suspicious(const WORD_ALT& word, WORD_CHOICE& reading, i32 stamp, const PIECE_READERS& readers);
// Joins narrow letters that follow each other, as "l" and "(" for a "k". How many were made.
int reading_join_thin_pairs(const WORD_ALT& word, WORD_CHOICE& reading, const PIECE_READERS& readers);

// Lets the last of the marked letters be any character, for the dictionary to say which.
int reading_add_wildcards(WORD_CHOICE& reading, const POLY_REGN& region);
// letter_add_shape_variants for all letters of the word.
bool word_add_shape_variants(const LangPack& pack, const WORD_ALT& word, const POLY_REGN& region);

}  // namespace zenk
