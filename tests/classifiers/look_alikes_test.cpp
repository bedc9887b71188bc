/*
 * Checks how readings of a word are corrected where characters look alike. settle_look_alikes
 * compares the first reading with the others in the list and can put a dictionary word in front;
 * settle_letters_of_codes decides between letters and digits from the candidates of each letter.
 * The tests build a list of readings, run these steps and look at the reading in front.
 */
#include "Engine/classifiers/pack/look_alikes.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/strings.h"

using namespace zenk;

namespace {

std::unique_ptr<WORD_CHOICE> reading(std::u16string_view text, i32 origin, i32 w) {
  auto made = std::make_unique<WORD_CHOICE>();
  made->text = text, made->origin = static_cast<decltype(made->origin)>(origin), made->word_score = w;
  // The origin alone decides the class: a system dictionary reading counts as a dictionary word,
  // others as mixed.
  made->dictionary_class = origin == WORD_CHOICE::SYS_DICT ? WORD_CHOICE::CLASS_SYS_DICT : WORD_CHOICE::CLASS_MIXED;
  return made;
}

}  // namespace

// However sure the letters are, "lf" is no word and "If" is one.
TEST(LookAlikes, AreSettledByTheDictionary) {
  struct Row {
    std::u16string_view printed, known;
    bool taken;
  };
  // "l0se" and "lose" differ just in look-alikes and are exchanged. "If," has a character more
  // than "lf", and "l" does not look like "a", so those two rows stay as printed.
  for (const Row& row :
       {Row{u"lf", u"If", true}, Row{u"l0se", u"lose", true}, Row{u"lf", u"If,", false}, Row{u"lt", u"at", false}}) {
    READING_LIST readings;
    readings.push_front(reading(row.known, WORD_CHOICE::SYS_DICT, -30000).release());
    // Pushed last, so the printed reading is in front when settling begins.
    readings.push_front(reading(row.printed, WORD_CHOICE::TOPCHOICE, -10).release());
    settle_look_alikes({}, readings);
    EXPECT_EQ(readings.front()->text, row.taken ? row.known : row.printed);
    // The dictionary word came with -30000. Once in front, it must not score worse than the
    // reading it replaced.
    EXPECT_TRUE(readings.front()->word_score >= -10);
  }
}

// What a letter looks most like counts in codes, too, unless many digits stand around it.
TEST(LookAlikes, LeaveCodesTheirLettersAndDigits) {
  struct Letter {
    char16_t chosen;
    i32 confidence;
    char16_t other;
    i32 other_confidence;
  };
  struct Row {
    std::vector<Letter> letters;
    std::u16string_view read;
  };
  // Nearer to 0 is surer, so DOUBTFUL still ranks above LIKELY.
  constexpr i32 SURE = -200, DOUBTFUL = -9500, LIKELY = -13000, HARDLY = -60000;
  // A hopeless 9 gives way to a sure A or g. The 5 in "152" stays between digits although S is
  // surer, and the 1 in "C1" beats a weaker l; between C and N an equally sure l wins.
  for (const Row& row : {
           Row{{{'9', HARDLY, 'A', SURE}, {'5', SURE, 'S', HARDLY}}, u"A5"},
           Row{{{'5', SURE, 'S', HARDLY}, {'9', HARDLY, 'g', SURE}}, u"5g"},
           Row{{{'1', SURE, 'l', LIKELY}, {'5', LIKELY, 'S', SURE}, {'2', SURE, 'Z', HARDLY}}, u"152"},
           Row{{{'3', SURE, 'S', HARDLY}, {'4', DOUBTFUL, 'A', SURE}}, u"34"},
           Row{{{'C', SURE, 'G', HARDLY}, {'1', SURE, 'l', LIKELY}}, u"C1"},
           Row{{{'C', SURE, 'G', HARDLY}, {'1', SURE, 'l', SURE}, {'N', SURE, 'H', HARDLY}}, u"ClN"},
       }) {
    // Sized once and not grown, because the entries keep pointers to these letters and to their
    // candidates.
    std::vector<LETTER_REC> letters(row.letters.size());
    std::vector<WORD_ENTRY> entries;
    for (std::size_t i = 0; i < letters.size(); ++i) {
      const Letter& letter = row.letters[i];
      const auto add = [&](char16_t code, i32 confidence) -> CHOICE& {
        return choice_list_add(letters[i].candidates, choice_init_combined(code, CHOICE::RCOMB, confidence));
      };
      CHOICE& chosen = add(letter.chosen, letter.confidence);
      add(letter.other, letter.other_confidence);
      chosen.set(CHOICE::BadSL, letter.other == 'g');  // it hangs below the others
      entries.push_back({&letters[i], &chosen});
    }
    READING_LIST readings;
    auto made = reading(u"", WORD_CHOICE::TOPCHOICE, -10);
    // The reading starts without text and gets it from the chosen candidates.
    ASSERT_TRUE(word_choice_resize(*made, entries));
    readings.push_front(made.release());
    settle_letters_of_codes({}, readings);
    // Runs second and finds no dictionary word in the list, so it must leave the settled code
    // alone.
    settle_look_alikes({}, readings);
    EXPECT_EQ(readings.front()->text, row.read);
  }
}
