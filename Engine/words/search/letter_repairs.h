// Finds the doubtful letters of a word's reading, and proposes others for them.
//
// A letter is BAD when it may hold several characters or none, and DOUBTFUL when it may be a piece of one. What gets
// worse from pass to pass is what is left alone: early on only clear letters are trusted.
#pragma once

#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/chop/search/letter_chopping.h"
#include "host/base/types.h"

namespace zenk {

// What is being repaired. `pass` counts how often the word was tried.
struct REPAIR_SCOPE {
  WORD_ALT& word;
  POLY_REGN& region;
  int pass = 0;
  REFUSED_JOINS* refused_joins = nullptr;
};

// 0 sure, 1 nearly, 2 doubtful, 3 bad.
int letter_suspicion_class(const CHOICE& choice, int pass, const LETTER_REC& letter);

void reading_clear_letter_marks(WORD_CHOICE& reading);
// Mark the letters of the reading. The number of bad ones; 0 when some are doubtful, -1 when all are good or there is
// none.
int reading_mark_suspicious(const REPAIR_SCOPE& scope, WORD_CHOICE& reading);
// The same for marks that were set before: clears those of letters that turn out to be good.
int reading_recheck_letters(const REPAIR_SCOPE& scope, WORD_CHOICE& reading);
// Marks the letters that were not read, or as a thin character only. How many marks.
int reading_mark_rejects(const REPAIR_SCOPE& scope, WORD_CHOICE& reading);

// Joins what is DOUBTFUL and cuts what is BAD. How many letters were made or cut; the word's letters must then be
// scored and its reading made anew, since letters of it may be gone.
int reading_rechop_suspicious(const REPAIR_SCOPE& scope, WORD_CHOICE& reading, i32 stamp);
// To be called when letters of the word were cut: other alternatives over the same clumps lose the readings that named
// letters which are gone, and are marked as stale.
void drop_dead_readings(const WORD_ALT& word, POLY_REGN& region);
// Joins narrow letters that follow each other, as "l" and "(" for a "k". How many were made.
int reading_join_thin_pairs(const REPAIR_SCOPE& scope, WORD_CHOICE& reading);

// letter_add_shape_variants for all letters of the word.
bool word_add_shape_variants(const WORD_ALT& word, const POLY_REGN& region);

}  // namespace zenk
