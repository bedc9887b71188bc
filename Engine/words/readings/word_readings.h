// Gathers the readings of a word: from the dictionary, from two trigram searches, and from its letters alone.
#pragma once

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/pack/word_alternatives.h"
#include "host/base/types.h"

namespace zenk {

class PFSM_FACTORY;

// Replaces the word's readings and fills `slots` with them; lp_score_alternatives scores them. How many a dictionary
// knows. Without a `dictionary` (null) none is looked up.
int lp_word_alternatives(const LangPack& pack, WORD_ALT& word, POLY_REGN& region, PFSM_FACTORY* dictionary,
                         READING_SLOTS& slots);
// Whether its letters and their candidates are as they were when it was last read, with a dictionary.
bool lp_word_is_unchanged(const LangPack& pack, const WORD_ALT& word, const POLY_REGN& region);

}  // namespace zenk
