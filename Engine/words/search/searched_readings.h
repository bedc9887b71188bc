// Turns the accepted ways of a word search into readings.
#pragma once

#include "Core/ocrclass/records/word_reading.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/words/records/search_state.h"
#include "host/base/types.h"

namespace zenk {

struct PIECE_READERS;

// Puts the reading of the way that ends at `state` into its place in the list: by falling score, then by rising cost.
// Of equal texts the first stays. Nothing is added when letters that were read as other characters cannot be cut so
// that they say these; without `readers` they are not cut.
void add_searched_reading(const LangPack& pack, WORD_SEARCH_QUEUE& states, int state, const PIECE_READERS* readers,
                          READING_LIST& readings);

CHOICE& word_joint_choice();  // stands between the parts of a compound

}  // namespace zenk
