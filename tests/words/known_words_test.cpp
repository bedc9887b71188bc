#include "Engine/classifiers/pack/known_words.h"

#include <gtest/gtest.h>

#include <memory>

#include "tests/words/lattice.h"

using namespace zenk;

// The printed word has one letter that may be another; the dictionary has the word with that one.
TEST(KnownWords, OutweighWhatWornLettersSay) {
  struct Row {
    std::u16string_view printed, known;
    i32 other;  // how sure the letter is that the known word needs, in tenths
    bool taken;
  };
  for (const Row& row : {Row{u"froppant", u"frappant", -16000, true},
                         Row{u"frop", u"frap", -16000, false},   // short words are found anywhere
                         Row{u"frop", u"frap", -2000, true}}) {  // but for letters that hardly differ
    LATTICE word(row.printed);
    CHOICE other = choice_init_combined(row.known[2], CHOICE::RCOMB, 10 * row.other);
    CHOICE& needed = choice_list_add(word.clumps[2]->letters.front()->candidates, other);
    READING_LIST readings;
    std::unique_ptr<WORD_CHOICE> printed = word.reading(), known = word.reading();
    known->entries[2].choice = &needed;
    ASSERT_TRUE(word_choice_resize(*known, std::vector(known->entries)));
    ASSERT_EQ(known->text, row.known);
    printed->origin = WORD_CHOICE::TOPCHOICE, printed->word_score = -10;
    known->origin = WORD_CHOICE::SYS_DICT, known->dictionary_class = WORD_CHOICE::CLASS_SYS_DICT;
    known->word_score = -30000;
    readings.push_front(known.release());
    readings.push_front(printed.release());
    prefer_known_word(readings);
    EXPECT_EQ(readings.front()->text, row.taken ? row.known : row.printed);
    EXPECT_GE(readings.front()->word_score, -10);
  }
}
