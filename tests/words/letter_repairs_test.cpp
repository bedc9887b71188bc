// Letters of a word that are joined and cut anew.
#include "Engine/words/search/letter_repairs.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/chop/chop_point_finder.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "tests/chop/touching_clumps.h"

namespace zenk {
namespace {

// Stands in csel's slot, knows no letter, and counts how often it is asked. The host cancels with the first question.
struct CANCELLING_CLASSIFIER {
  // The lambda captures this, so the object has to stay at its address until the destructor shuts
  // the slot down.
  explicit CANCELLING_CLASSIFIER(bool cancels) {
    CLASSIFIER_ENTRIES entries;
    entries.control = [](const CLASSIFIER_SETTINGS&) { return u32{CHOICE::CSEL}; };
    entries.classify_image = [this, cancels](const LETTER_TO_READ&, const PIXELS&, CHOICE_LIST&) {
      ++questions;
      if (cancels) engine_state().cancel(ERR_CANCELLED);
      return 0;
    };
    // From here until the destructor, questions to csel end in the lambda above, which adds no
    // choice, returns 0 and so never supplies a better reading.
    classifier_module_register(slot(), "csel", nullptr, {.initialise = true}, entries);
  }
  // Frees the slot and lifts the cancellation, since both are shared state that would otherwise
  // leak into the next run.
  ~CANCELLING_CLASSIFIER() {
    classifier_module_shutdown(slot());
    engine_state().allow();
  }
  static CLASSIFIER_MODULE& slot() { return classifier_set().slots[CHOICE::CSEL]; }

  int questions = 0;
};

// Questions about a long word whose letters are all bad.
int questions_about_long_word(bool cancels) {
  drawn::Page page{.width = 400, .height = 24};
  page.add(drawn::Text{.paragraphs = {{.text = "nmhnmhnmhnmhnmhnmhnmhnmhnmhnmh"}}, .columns = {{5, 5, 390, 18}}});
  drawn::TouchingText text = drawn::push_together(drawn::draw(page), 0, 1);
  TOUCHING_CLUMPS clumps(text);
  POLY_REGN& region = clumps.region;
  region.Width = 20;
  // The pack is shared by both runs, so the second finds it loaded.
  if (!language_pack().loaded) lp_read(language_pack(), "");
  auto* word = new WORD_REC;
  word->first_clump = region.clumps.front();
  region.words.append_at_end(word);
  // An empty second word gives get_next something to return, which marks where the alternative
  // ends.
  region.words.append_at_end(new WORD_REC);
  WORD_ALT& alternative = *word_add_alternative(*word, *word, region.words.get_next(word), {}, 1);
  std::vector<WORD_ENTRY> entries;
  for (CLUMP* clump : region.clumps) {
    vectchop_blob(*clump);
    LETTER_REC* letter = letter_first_main(clump->letters);
    // The flag makes the letters suspicious to the rechop, and the null choice in the entry leaves
    // them unread.
    letter_set_flags(*letter, LETTER_REC::BAD);
    entries.push_back({letter, nullptr});
  }
  WORD_CHOICE reading;
  word_choice_resize(reading, entries);
  CANCELLING_CLASSIFIER classifier(cancels);
  reading_rechop_suspicious({.word = alternative, .region = region}, reading, 1);
  return classifier.questions;
}

TEST(LetterRepairs, EndWithTheLetterAtWhichTheHostCancels) {
  // Both runs build the same word, so the counts differ by the cancellation alone. The comparison
  // is strict: if the uncancelled run asked nothing, 0 < 0 would fail, and a cancelled run must
  // stay below a quarter of the full count.
  EXPECT_LT(4 * questions_about_long_word(true), questions_about_long_word(false));
}

}  // namespace
}  // namespace zenk
