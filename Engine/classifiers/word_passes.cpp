// The passes that go over all letters of a word.
#include <algorithm>

#include "Core/ocrclass/letters/word_clumps.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/combined_candidates.h"

namespace zenk {

namespace {

// Letters come in the order of the word's clumps; clumps that stand for a space are passed over.
template <class VISIT>
void for_each_letter(const WORD_ALT& word, const POLY_REGN& region, VISIT&& visit) {
  for (const CLUMP* clump : WORD_CLUMPS(word, region.clumps))
    if (!clump_space_kind(*clump))
      for (LETTER_REC* letter : clump->letters) visit(*letter);
}

// Found in a dictionary as one word.
bool is_dictionary_word(const WORD_CHOICE& reading) {
  return reading.origin == WORD_CHOICE::SYS_DICT && reading.dictionary_class < WORD_CHOICE::CLASS_COMPOUND;
}

// Where a dictionary knows several readings, only the letters that the best two agree on are sure.
const WORD_CHOICE& reference_reading(const READING_LIST& readings) {
  // The list must not be empty. Without a second dictionary word the top reading is its own
  // reference, and then agrees with itself on every letter.
  const WORD_CHOICE& top = *readings.front();
  if (is_dictionary_word(top))
    for (const WORD_CHOICE* reading : readings)
      if (reading != &top && is_dictionary_word(*reading)) return *reading;
  return top;
}

}  // namespace

// Teaches the classifiers the letters of the best reading that the reference reading confirms.
// With "cat" on top and "cot" as second dictionary word, c and t are taught if both readings use
// the same candidates for them, and the middle letter is not.
void classset_word_template_pass(CLASSIFIER_SET& set, WORD_ALT& word, POLY_REGN& region) {
  if (word.readings.empty()) return;
  const WORD_CHOICE &top = *word.readings.front(), &reference = reference_reading(word.readings);
  const bool is_known = is_dictionary_word(top);
  auto from = reference.entries.begin();
  for (const auto& [letter, choice] : top.entries) {
    if (!letter || !choice) continue;
    const auto same =
        std::find_if(from, reference.entries.end(), [&](const WORD_ENTRY& entry) { return entry.letter == letter; });
    if (same == reference.entries.end()) continue;
    // The search goes on behind the last match, which relies on both readings listing their
    // letters in the same order. A letter that the reference lacks leaves the position where it
    // was.
    from = same + 1;
    const u16 code = choice_code(*choice, 0);
    const bool is_thin = choice->count == 1 && (code == 'i' || code == 'l');  // only a dictionary tells these two
    // The pointers are compared: both readings must have chosen the same candidate of the letter,
    // not merely one with equal codes. A break is not taught as a shape.
    if (same->choice == choice && code != CODE_BREAK && (is_known || !is_thin))
      classset_train_letter(set, *letter, word.font_index, region.clumps, *choice);
  }
}

// Letters whose answer is forced, or which lp_amm_confirms accepts, keep their candidates. The
// language pack rescores once at the end, when all letters have their new answers.
void classset_reclassify_word(CLASSIFIER_SET& set, WORD_ALT& word, POLY_REGN& region) {
  for_each_letter(word, region, [&](LETTER_REC& letter) {
    if (!letter_test_flags(letter, LETTER_REC::FORCED) && !lp_amm_confirms(letter))
      classset_reclassify_letter_adaptive(set, letter, word.font_index, region);
  });
  lp_rescore_letter(language_pack(), word, region);
}

// Reads every letter that is not forced again, confirmed or not, through
// classset_reclassify_letter; the pass above uses the adaptive call.
void classset_reclassify_word_adaptive(CLASSIFIER_SET& set, WORD_ALT& word, POLY_REGN& region) {
  constexpr int PASS = 8;
  for_each_letter(word, region, [&](LETTER_REC& letter) {
    if (letter_test_flags(letter, LETTER_REC::FORCED)) return;
    classset_reclassify_letter(set, letter, word.font_index, region);
    // Set only when a letter was really read again, so a word of forced letters alone is not
    // marked stale here.
    word_alt_set_flag(word, WORD_ALT::STALE);
  });
  lp_rescore_word(language_pack(), word, PASS, region, true, false);
}

// Forced letters are not left out here, unlike in the two passes above.
void classset_rescore_word(CLASSIFIER_SET& set, WORD_ALT& word, POLY_REGN& region) {
  for_each_letter(word, region,
                  [&](LETTER_REC& letter) { classset_final_pass(set, letter, word.font_index, region, false); });
  lp_rescore_letter(language_pack(), word, region);
}

}  // namespace zenk
