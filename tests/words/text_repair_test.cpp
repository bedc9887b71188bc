/*
 * Runs the text repair with the real English language pack on two words, one of them misspelt, and
 * checks the record it leaves behind. The language pack and the recognizers are loaded before the
 * repair.
 */
#include "Engine/words/text_repair.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Engine/analysis/confidence.h"
#include "Engine/words/page_languages.h"
#include "host/page/page.h"
#include "host/text/characters.h"
#include "host/text/word_chances.h"
#include "tests/words/lattice.h"

using namespace zenk;

// A guess is no more sure than such guesses are, and the word is one of the dictionary then.
TEST(TextRepair, TellsWhatItHasChanged) {
  CPage page;
  page.SetEnabledLanguages(std::vector<i32>{LANG_ENGLISH});
  ASSERT_EQ(LoadLangPack(page), ERR_OK);
  ASSERT_EQ(ReloadRecognizers(page, 300), ERR_OK);
  CHOSEN_WORDS text;
  text.region.language = LANG_ENGLISH;
  for (const std::u16string_view word : {u"Our", u"fathor"})
    text.add(word, [](LATTICE& letters) {
      // The added candidates repeat the code already chosen, so none of them proposes the missing
      // e.
      for (CLUMP* clump : letters.clumps)
        if (LETTER_REC* letter = clump->letters.front())
          choice_list_add(letter->candidates, choice_init(CHOICE::PCC, 10, choice_code(*letter->chosen, 0)));
    });
  EXPECT_EQ(text.text_after(repair_text), "Our father ");

  const WORD_CHOICE& mended = *text.region.chosen_words[1].reading;
  EXPECT_EQ(mended.origin, WORD_CHOICE::SYS_DICT);
  EXPECT_TRUE(word_choice_test_flags(mended, WORD_CHOICE::HEAD));
  EXPECT_EQ(mended.language, LANG_ENGLISH);
  // In "father" entry 3 is the h, which was right, and entry 4 the e that replaced the o.
  const CHOICE &kept = *mended.entries[3].choice, &changed = *mended.entries[4].choice;
  EXPECT_EQ(kept.repair, CHOICE::NO_REPAIR);
  EXPECT_EQ(changed.repair, CHOICE::WORN_LETTERS);
  // REPAIR_CHANCE is in percent; dividing by 100. keeps the fraction and makes it a share,
  // compared to within one point.
  EXPECT_NEAR(share_of_confidence(10 * changed.confidence), REPAIR_CHANCE / 100., 0.01);
  ClearRecognitionData();
}
