// Scores of a word's readings: how sure each is, which one wins, and whether it is a word at all.
//
// The readings come from several searches. Each has its slot, so that a reading can be judged by what the others say.
#pragma once

#include <array>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "host/base/types.h"

namespace zenk {

// The readings of a word by where they came from; any may be missing. The word's list owns them.
struct READING_SLOTS {
  enum SLOT : int { TRIGRAM_1, TRIGRAM_2, DICTIONARY_1, DICTIONARY_2, TOP_1, TOP_2, ALPHABETIC, CAPITALS, COUNT };
  std::array<WORD_CHOICE*, COUNT> readings{};

  WORD_CHOICE*& operator[](int slot) { return readings[slot]; }
  WORD_CHOICE* operator[](int slot) const { return readings[slot]; }
};
// Sorts the word's readings into slots by origin and rank. How many of them a dictionary knows.
int lp_classify_readings(const WORD_ALT& word, READING_SLOTS& slots);

// Sets `letters_score` to the mean score of the reading's letters, weighted by their length, and `total` with it.
void lp_word_alternative_score(const LangPack& pack, WORD_CHOICE& reading);
inline i32 lp_sum_scores(WORD_CHOICE& reading) { return reading.total = reading.letters_score + reading.word_score; }

// Sets `w` and `total` of every reading; settles "I", "l", "i" and "1" at the beginning of the word. `group` 0 to 2.
void lp_score_alternatives(const LangPack& pack, const READING_SLOTS& slots, int group, const WORD_ALT& word);
void lp_sort_alternatives(const LangPack& pack, READING_LIST& readings, const POLY_REGN& region);  // by falling `w`
// Puts a later reading first that differs from the first one only in 'I' and '1', and is surer there. `mode` above 0
// prefers 'I', below 0 '1'.
void lp_merge_alternatives(const LangPack& pack, int mode, READING_LIST& readings, const POLY_REGN& region);

// Marks the word at `index` of the region's chosen words as junk (WORD_ALT::JUNK) or not.
void lp_junk_decision(const LangPack& pack, POLY_REGN& region, int index, f32 noisiness);
// Whether junk is left out there: a cell of a table may hold anything, and so may a short text beside others.
bool lp_may_discard(const POLY_REGN& region, const WORD_ALT& word);

}  // namespace zenk
