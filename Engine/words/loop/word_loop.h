// Works on one word until it is settled.
//
// Each cycle reads the word anew with dictionaries, trigrams and letters, looks at how many readings a dictionary
// knows, and takes one of five actions: better the letters of the top reading, settle confusions, verify the only
// reading, try wildcards, or declare the word done. The word's WATCH record carries the state from call to call, so
// that each round over the page goes on with more tolerance.
#pragma once

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/chop/search/letter_chopping.h"
#include "host/base/types.h"

namespace zenk {

class PFSM_FACTORY;

// `reclassify`: its letters are read again by the classifiers that have learned from the page. `refused_joins` goes
// from round to round: most joins that are tried were tried before.
void Recognize_word(bool reclassify, WORD_ALT& word, POLY_REGN& region, PFSM_FACTORY& dictionary,
                    REFUSED_JOINS& refused_joins);

// Leaves the word as it is, though it has not been settled: Recognize_word does nothing more for it.
void give_up_word(WORD_ALT& word);

// The first look-up: a word that the dictionary knows well enough is done at once. As watch_update_alternatives.
i32 prerecognize_word(WORD_ALT& word, POLY_REGN& region, PFSM_FACTORY& dictionary);
// Leaves the word as it is read from now on. `known`: how many of its readings a dictionary knows; with few,
// look-alikes of its letters are tried first, and the word may go on.
void Declare_word_done(WORD_ALT& word, i32 known, POLY_REGN& region, PFSM_FACTORY& dictionary);

// Makes the word's readings anew; how many of them a dictionary knows, -1 when none is left at all. `score_mode` 0 to
// 2: how much is known of the word's neighbours.
i32 watch_update_alternatives(WORD_ALT& word, int score_mode, POLY_REGN& region, PFSM_FACTORY& dictionary);

}  // namespace zenk
