/*
 * Weighs the readings of a word against its best one and lets a dictionary word overtake it. A
 * reading counts for the sum of its letters' scores, each held above a floor so that one ruined
 * letter costs a bounded amount, and a known word gets an advantage by length on top. The winner
 * moves to the front with a word score one above that of the former best.
 */
#include "Engine/classifiers/pack/known_words.h"

#include <algorithm>

#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "Engine/classifiers/pack/word_alternatives.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

bool is_known_word(const WORD_CHOICE& reading) {
  return reading.origin <= WORD_CHOICE::SYS_DICT && reading.dictionary_class <= WORD_CHOICE::CLASS_SYS_DICT;
}

// Of all its letters together.
i64 evidence(const WORD_CHOICE& reading) {
  i64 sum = 0;
  for (const WORD_ENTRY& entry : reading.entries)
    if (entry.letter && entry.choice) sum += damaged_letter_score(entry.choice, *entry.letter);
  return sum;
}

i64 advantage(const WORD_CHOICE& word) { return known_word_advantage(std::ranges::count_if(word.text, ChrUIsAlpha)); }

}  // namespace

i64 known_word_advantage(std::ptrdiff_t letters) {
  constexpr i64 OF_LETTER = -right_in(0.43);
  // A single letter gives 0; five give four times the amount.
  return OF_LETTER * (letters - 1);
}

i32 damaged_letter_score(const CHOICE* choice, const LETTER_REC& letter) {
  constexpr i32 WORST = right_in(0.015);
  return choice ? std::max(lp_alternative_letter_score(*choice, letter), WORST) : WORST;
}

void prefer_known_word(READING_LIST& readings) {
  const WORD_CHOICE* const best = readings.front();
  if (!best || best->origin <= WORD_CHOICE::SYS_DICT) return;
  const i64 own = evidence(*best);
  WORD_CHOICE* likely = nullptr;
  // Starting from 0, a word must lead outright; a tie keeps the earlier one.
  i64 most = 0;
  for (WORD_CHOICE* word : readings) {
    if (!is_known_word(*word)) continue;
    const i64 lead = evidence(*word) + advantage(*word) - own;
    if (lead > most) most = lead, likely = word;
  }
  if (!likely) return;
  const i32 score = best->word_score + 1;
  SLIST_ITERATOR<WORD_CHOICE> at(readings);
  while (*at != likely) ++at;
  at.remove();
  likely->word_score = score;
  lp_sum_scores(*likely);
  readings.push_front(likely);
}

}  // namespace zenk
