/*
 * Checks how the readings of a word are scored and put in order. The fixture builds a line of six
 * letters and a word over it; `read` adds a reading letter by letter and `best` runs the scoring
 * steps and returns the winner's text. The tests play readings against each other by source, rank
 * and confidence, or let the letters' own candidates correct a single reading. The last one judges
 * whether a chosen reading is junk.
 */
#include "Engine/classifiers/pack/word_alternatives.h"

#include <gtest/gtest.h>

#include <deque>

#include "Core/ocrclass/records/text_line.h"
#include "tests/classifiers/read_letters.h"

namespace zenk {
namespace {

// A word of letters that say exactly what is wanted.
class WordAlternatives : public testing::Test {
 protected:
  WordAlternatives() : line(6) {
    for (LETTER_REC* letter : line.letters) letter->outline_length = 50, letter->confidence = 0;
    first.line = &text_line;
    word.first_word = word.last_word = &first;
  }
  // The list does not free its readings by itself here, so they are deleted by hand.
  ~WordAlternatives() override { word.readings.delete_all(); }

  // Builds a reading whose letters all have the same confidence, scores it and hands its ownership
  // to the word. The text may have no more characters than the line has letters.
  WORD_CHOICE& read(std::u16string_view text, i32 origin, int rank = 1, i32 confidence = 0) {
    auto reading = std::make_unique<WORD_CHOICE>();
    std::vector<WORD_ENTRY> entries;
    for (std::size_t i = 0; i < text.size(); ++i) {
      // The entries keep pointers to these choices, and a deque leaves them in place as it grows;
      // a vector would move them.
      choices.push_back(choice_init_combined(text[i], CHOICE::RCOMB, confidence));
      entries.push_back({line.letters[i], &choices.back()});
    }
    word_choice_resize(*reading, entries);
    reading->origin = origin;
    reading->rank = rank;
    lp_word_alternative_score(line.pack, *reading);
    return word_choice_list_add(word.readings, std::move(reading));
  }
  // The order matters: the slots are filled from the readings, the scoring uses the slots, and the
  // sorting brings the winner to the front.
  std::u16string best() {
    READING_SLOTS slots;
    lp_classify_readings(word, slots);
    lp_score_alternatives(line.pack, slots, 1, word);
    lp_sort_alternatives(line.pack, word.readings, line.region);
    return word.readings.front()->text;
  }

  READ_LETTERS line;
  LINE_REC text_line;
  WORD_REC first;
  WORD_ALT word;
  std::deque<CHOICE> choices;
};

TEST_F(WordAlternatives, AWordOfTheDictionaryWinsUnlessItsLettersAreHopeless) {
  read(u"hcuse", WORD_CHOICE::TOPCHOICE, 1, -1000);
  WORD_CHOICE& known = read(u"house", WORD_CHOICE::SYS_DICT, 1, -9000);
  // Five letters of -9000 give -9000 and not their sum, so long words are not punished for their
  // length.
  EXPECT_EQ(known.letters_score, -9000);
  EXPECT_EQ(best(), u"house");
}

TEST_F(WordAlternatives, AStrokeAmongFiguresIsAOne) {
  for (LETTER_REC* letter : line.letters) line.answer(0, {}), letter->candidates.delete_all();
  read(u"$I00", WORD_CHOICE::TOPCHOICE, 1);
  read(u"$100", WORD_CHOICE::TOPCHOICE, 2);
  EXPECT_EQ(best(), u"$100");
}

TEST_F(WordAlternatives, NeighboursTellAnOFromAZero) {
  const struct {
    std::u16string_view read, meant;
  } cases[] = {
      {u"BAL0NG", u"BALONG"}, {u"5OKG", u"50KG"}, {u"RO0112", u"R00112"}, {u"O-", u"O-"}, {u"PASlR", u"PASIR"}};
  for (const auto& [text, meant] : cases) {
    word.readings.delete_all();
    for (std::size_t i = 0; i < text.size(); ++i) {
      line.letters[i]->candidates.delete_all();
      const bool is_round = text[i] == u'O' || text[i] == u'0';
      // A round letter may be either O or 0 and a stroke either l or I, with equal confidence, so
      // only the neighbours can decide. Only the misread text is entered as a reading; the meant
      // one has to come from these candidates.
      for (const char16_t code : is_round ? std::u16string_view(u"O0") : text[i] == u'l' ? u"lI" : text.substr(i, 1))
        choice_list_add(line.letters[i]->candidates, choice_init_combined(code, CHOICE::RCOMB, -10));
    }
    read(text, WORD_CHOICE::TOPCHOICE);
    EXPECT_EQ(best(), meant);
  }
}

TEST_F(WordAlternatives, ItalianArticlesAreNoNumerals) {
  line.pack.language_code = 13;
  read(u"Il", WORD_CHOICE::SYS_DICT);
  read(u"II", WORD_CHOICE::ALLCAPS);
  EXPECT_EQ(best(), u"Il");
}

// "deals Illness": the stroke has no dot where one would be seen.
TEST_F(WordAlternatives, ALargeStrokeWithoutADotIsACapital) {
  line.answer(0, {{CHOICE::CSEL, u"s"}}), line.answer(1, {{CHOICE::CSEL, u" "}});
  clump_set_space_kind(*line.clumps[1], 3);
  first.first_clump = line.clumps[2];
  // The word starts at the third letter, behind the "s" and the space. Turning the list by two
  // makes `read` take its letters from there.
  std::ranges::rotate(line.letters, line.letters.begin() + 2);
  LETTER_REC& stroke = *line.letters[0];
  for (const int height : {20, 32}) {
    word.readings.delete_all();
    // The foot stays at 120, so the top is at 100 for the small stroke and at 88 for the tall one.
    // Only the tall one must overturn the better rank of "in".
    stroke.box = {150, static_cast<i16>(120 - height), 154, 120};
    read(u"in", WORD_CHOICE::SYS_DICT);
    read(u"In", WORD_CHOICE::SYS_DICT, 2);
    EXPECT_EQ(best(), height > 20 ? u"In" : u"in");
  }
}

TEST_F(WordAlternatives, JunkIsWhatNoLetterSpeaksFor) {
  // All three readings are judged on the same word, so a junk flag set by the first must be taken
  // back by the next decision.
  const auto is_junk = [&](WORD_CHOICE& reading) {
    line.region.chosen_words = {{&word, &reading}};
    lp_junk_decision(line.pack, line.region, 0, 0.5f);
    return word_alt_test_flag(word, WORD_ALT::JUNK);
  };
  EXPECT_TRUE(is_junk(read(u"~,:", WORD_CHOICE::TOPCHOICE, 1, -200000)));
  EXPECT_FALSE(is_junk(read(u"word", WORD_CHOICE::SYS_DICT, 1, -200)));
  // A lone bullet is kept, with the same score that makes the punctuation above junk.
  EXPECT_FALSE(is_junk(read(u"\u2022", WORD_CHOICE::TOPCHOICE, 1, -200000)));
}

}  // namespace
}  // namespace zenk
