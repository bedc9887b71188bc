/*
 * Checks how raised marks at the ends of words are turned into the numbers of notes. Each test
 * builds words in a lattice, raises their last letters above the line, adds the candidates that
 * classifiers might give, and compares the text after settle_note_marks. The cases cover figures
 * taken from candidates, figures counted from neighbouring notes, and raised letters that must
 * stay letters.
 */
#include "Engine/words/repair/note_marks.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "host/text/characters.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

constexpr i16 BASELINE = 40, X_LINE = 20;

// A word whose last letters the search has read as marks, and what the classifiers say of each before that.
struct WORD {
  // The whole word as it is read, raised marks included.
  std::u16string_view read;
  std::u16string_view figures;  // of the last letters
  i16 height = 16;              // of these
};

std::string settled(const std::vector<WORD>& words) {
  CHOSEN_WORDS text;
  for (const WORD& word : words)
    text.add(word.read, [&word](LATTICE& line) {
      for (CLUMP* clump : line.clumps) clump->baseline = BASELINE, clump->x_line = X_LINE;
      // The figures belong to the end of the word: "year.'\"" has seven letters and two figures,
      // so the first mark is at index 5.
      const std::size_t first = word.read.size() - word.figures.size();
      for (std::size_t i = first; i < word.read.size(); ++i) {
        LETTER_REC& letter = *line.clumps[i]->letters.front();
        letter.box.y0 = 6, letter.box.y1 = static_cast<i16>(letter.box.y0 + word.height);
        // A space stands for a mark for which no classifier offers a figure.
        if (word.figures[i - first] == ' ') continue;
        CHOICE figure = choice_init_combined(word.figures[i - first], CHOICE::RCOMB, -1);
        choice_list_add(letter.candidates, figure);
      }
    });
  return text.text_after(settle_note_marks);
}

}  // namespace

TEST(NoteMarks, AreTheFiguresThatTheirLettersLookLike) {
  // The third mark has a 3 among its candidates but is 8 high instead of 16, so it stays a
  // quotation mark. The fourth has no figure to offer.
  EXPECT_EQ(settled({{u"cost.'", u"3"}, {u"year.'\"", u"12"}, {u"said.'", u"3", 8}, {u"said.\"", u" "}}),
            "cost.3 year.12 said.' said.\" ");
}

TEST(NoteMarks, AreCountedWhereOneCannotBeRead) {
  // Between notes 5 and 7 there is room for one number, so the unreadable mark becomes 6.
  EXPECT_EQ(settled({{u"cost.5", u"5"}, {u"trade,\"", u" "}, {u"year.7", u"7"}}), "cost.5 trade,6 year.7 ");
  // Between 5 and 9 the mark could be 6, 7 or 8, so it is left alone.
  EXPECT_EQ(settled({{u"cost.5", u"5"}, {u"trade,\"", u" "}, {u"year.9", u"9"}}), "cost.5 trade,\" year.9 ");
}

TEST(NoteMarks, OfOneLookLikeLetters) {
  const auto read = [](std::u16string_view other) {
    CHOSEN_WORDS text;
    for (const std::u16string_view word : {std::u16string_view(u"costl"), other})
      text.add(word, [](LATTICE& line) {
        for (CLUMP* clump : line.clumps) clump->baseline = BASELINE, clump->x_line = X_LINE;
        LETTER_REC& mark = *line.clumps[line.clumps.size() - 2]->letters.front();
        mark.box.y0 = 6, mark.box.y1 = 22;
        // The combined figure says 7 while another classifier sees an "l"; the expected 1 agrees
        // with the "l" and with the 2 that follows.
        choice_list_add(mark.candidates, choice_init_combined('7', CHOICE::RCOMBA, -1));
        choice_list_add(mark.candidates, choice_init(CHOICE::PCC, 0, 'l'));
      });
    return text.text_after(settle_note_marks);
  };
  EXPECT_EQ(read(u"year2"), "cost1 year2 ");
  EXPECT_EQ(read(u"Ml"), "costl Ml ");  // raised letters
}

TEST(NoteMarks, DoNotMakeQuestionsWithTheFullStopBeforeThem) {
  const auto read = [](i16 figure_left) {
    CHOSEN_WORDS text;
    text.add(u"do..", [figure_left](LATTICE& line) {
      for (CLUMP* clump : line.clumps) clump->baseline = BASELINE, clump->x_line = X_LINE;
      CLUMP &stop = *line.clumps[2], &figure = *line.clumps[3];
      LETTER_REC& six = *figure.letters.front();
      // The stop ends at 50. A figure starting at 52 stands clear to its right, while one starting
      // at 44 overlaps it by 6, as the hook of a real question mark does.
      six.box = {figure_left, 6, static_cast<i16>(figure_left + 10), 22};
      choice_list_add(six.candidates, choice_init_combined('6', CHOICE::RCOMB, -1));
      stop.letters.front()->box.x1 = 50;
      line.letter(2, 4, {{u"?"}});
    });
    // The search has taken both as one.
    const REGION_WORD& word = text.region.chosen_words.front();
    // Keeps "d" and "o" and puts the "?" over both clumps in place of the two stops. It is found
    // by its clump count, since the same clump also holds the single stop.
    std::vector<WORD_ENTRY> entries(word.reading->entries.begin(), word.reading->entries.begin() + 2);
    for (LETTER_REC* letter : text.words.front()->letters.clumps[2]->letters)
      if (letter->clump_count == 2) entries.push_back({letter, letter->chosen});
    word_choice_resize(*word.reading, entries);
    return text.text_after(settle_note_marks);
  };
  EXPECT_EQ(read(52), "do.6 ");
  EXPECT_EQ(read(44), "do? ");
}

TEST(NoteMarks, AreNoneOfTheWideLettersThatEndShortFrenchWords) {
  const auto read = [](std::u16string_view word, i32 language) {
    CHOSEN_WORDS text;
    text.region.language = language;
    text.add(word, [](LATTICE& line) {
      for (CLUMP* clump : line.clumps) clump->baseline = BASELINE, clump->x_line = X_LINE;
      // The last two letters of these four-letter words, lifted so that they end 10 above the
      // baseline.
      for (const std::size_t raised : {2, 3}) {
        I2BOX& box = line.clumps[raised]->letters.front()->box;
        box.y0 = 16, box.y1 = 30;
      }
    });
    return text.text_after(settle_note_marks);
  };
  // The raised ending "m0" is read as "me" in French. The same shape stays in English, and two
  // real figures stay in French.
  EXPECT_EQ(read(u"Anm0", LANG_FRENCH), "Anme ");
  EXPECT_EQ(read(u"Anm0", LANG_ENGLISH), "Anm0 ");
  EXPECT_EQ(read(u"An12", LANG_FRENCH), "An12 ");
}
