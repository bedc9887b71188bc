#include "Engine/words/repair/word_regrouping.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/pack/word_alternatives.h"

namespace zenk {

namespace {

// Whether the letter was read as something else. A full stop at the end of a line parts words that would make one with
// a hyphen between them.
bool is_unlikely(const WORD_ENTRY& entry) {
  constexpr i32 UNLIKELY = -100000;
  return entry.choice && entry.choice->is_combined() && entry.choice->confidence * 10 < UNLIKELY;
}

// What a reading says about its span. A dictionary that knows words with a space between them, as "New York", knows
// them for certain.
f64 span_score(const WORD_CHOICE& reading) {
  constexpr f64 FOR_DICTIONARY = 150000, FOR_EACH_SPACE = 300000;
  f64 score = reading.total;
  if (reading.origin != WORD_CHOICE::SYS_DICT) return score;
  score += FOR_DICTIONARY;
  for (std::size_t i = 0; i < reading.entries.size(); ++i) {
    const WORD_ENTRY& entry = reading.entries[i];
    if (entry.letter && entry.letter->first_clump && clump_space_kind(*entry.letter->first_clump) &&
        !(i > 0 && is_unlikely(reading.entries[i - 1])))
      score += FOR_EACH_SPACE;
  }
  return score;
}

// Gives each word the best way to it, over the alternatives that end just before it.
void find_best_paths(POLY_REGN& region) {
  for (WORD_REC* word : region.words) {
    // A word that no reading leads to is passed over: what follows counts from the one before it.
    const WORD_REC* before = region.words.get_prev(word);
    word->best_alternative = nullptr;
    word->best_score = before ? before->best_score : 0;
    for (WORD_ALT* alternative : word->incoming) {
      const WORD_CHOICE* reading = alternative->readings.front();
      if (!reading || !alternative->first_word) continue;
      const f64 score = span_score(*reading) + alternative->first_word->best_score;
      if (!word->best_alternative || score > word->best_score) {
        word->best_alternative = alternative;
        word->best_score = score;
      }
    }
  }
}

// The last word that a path leads to: words without any reading at the end are left out.
WORD_REC* end_of_text(POLY_REGN& region) {
  WORD_REC* word = region.words.back();
  while (word && !word->best_alternative) word = region.words.get_prev(word);
  return word;
}

}  // namespace

void regroup_words(const LangPack& pack, POLY_REGN& region) {
  find_best_paths(region);
  std::vector<REGION_WORD>& chosen = region.chosen_words;
  chosen.clear();
  for (WORD_REC* word = end_of_text(region); word;) {
    if (WORD_ALT* best = word->best_alternative) {
      chosen.push_back({best, best->readings.front()});
      word = best->first_word;
    } else {
      // Nothing ends here: go on before the word that could not be read.
      word = region.words.get_prev(word);
    }
  }
  std::reverse(chosen.begin(), chosen.end());

  // Whether a lone "1" is an "I" shows in the word after it.
  for (std::size_t i = 0; i + 1 < chosen.size(); ++i) {
    if (!word_choice_ends_in_one(*chosen[i].reading)) continue;
    const bool after_i = chosen[i + 1].reading->dictionary_class == WORD_CHOICE::CLASS_POST_I;
    lp_merge_alternatives(pack, after_i ? 1 : -1, chosen[i].alternative->readings, region);
    chosen[i].reading = chosen[i].alternative->readings.front();
  }
}

}  // namespace zenk
