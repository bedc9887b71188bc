// Proposes what letters may be instead, as "m" for "rn" and "d" for "cl".
//
// A trie holds the strings that print makes alike. Where the candidates of a word's letters spell one, the letter over
// just these clumps gets the other as a candidate of source AMBI; the dictionary then decides.
#pragma once

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_reading.h"
#include "host/base/types.h"

namespace zenk {

void ambig_trie_load(i32 language);  // a host language; keeps what is loaded when it is the same
void ambig_trie_clear();             // until the next load nothing is alike

// Through the letters of a reading, and on from each of them.
void ambisrch_reading(const DLIST<CLUMP>& clumps, const WORD_CHOICE& reading);
// From every letter that starts in a run of clumps.
void ambisrch_clumps(const DLIST<CLUMP>& clumps, CLUMP& first, const CLUMP* end);

}  // namespace zenk
