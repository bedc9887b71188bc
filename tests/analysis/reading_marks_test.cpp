/*
 * Checks the marks that a chosen reading puts on letters and their candidates, and how a column of
 * closing parentheses loses its junk flags. Words builds a small text by hand, in which each word
 * has one letter, one alternative and one reading, and blocks hands its region to the functions
 * under test. The tests then read the flags straight from the records.
 */
#include "Engine/analysis/reading_marks.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"

namespace zenk {
namespace {

// Words of one letter each, with a space behind every one.
struct Words {
  POLY_REGN region;
  OWNED_DLIST<WORD_REC> words;
  // Points at the region of this very object, so a copy of Words would still lead to the old one.
  std::vector<POLY_REGN*> blocks{&region};

  LETTER_REC& add(char16_t code, const I2BOX& box) {
    auto* clump = new CLUMP;
    clump->box = box;
    region.clumps.append_at_end(clump);
    CLUMP* space = space_clump_make(*clump, nullptr, 2).release();
    region.clumps.append_at_end(space);
    LETTER_REC& letter = *letter_for_clump(*clump, space);
    CHOICE& choice = choice_list_add(letter.candidates, choice_init(CHOICE::CSEL, 1, code));

    auto* word = new WORD_REC;
    words.append_at_end(word);
    WORD_ALT& alternative = *word_add_alternative(*word, *word, nullptr, box, 1);
    auto reading = std::make_unique<WORD_CHOICE>();
    reading->entries = {{&letter, &choice}};
    // The entry only borrows the alternative and its reading, so words has to outlive its use.
    region.chosen_words.push_back({&alternative, &word_choice_list_add(alternative.readings, std::move(reading))});
    return letter;
  }
  bool is_junk(std::size_t i) const { return word_alt_test_flag(*region.chosen_words[i].alternative, WORD_ALT::JUNK); }
};

TEST(ReadingMarks, TheTextIsMarkedWithItsSpaces) {
  Words text;
  LETTER_REC& letter = text.add('a', {0, 0, 10, 10});
  CHOICE& other = choice_list_add(letter.candidates, choice_init(CHOICE::ZLV, 5, 'o'));
  // The mark starts on the wrong candidate; clearing and marking together have to move it to the
  // choice that the reading names.
  other.set(CHOICE::Opt);
  LETTER_REC& space = *letter.end_clump->letters.front();
  flag_reading_letters(text.blocks);
  EXPECT_TRUE(letter_test_flags(letter, LETTER_REC::FIRST));
  // The second round finds the marks of the first, so clearing has to remove them.
  for (int round = 0; round < 2; ++round) {
    clear_reading_marks(text.blocks);
    EXPECT_FALSE(letter_test_flags(space, LETTER_REC::CHOSEN));
    mark_reading(text.blocks);
  }
  EXPECT_TRUE(letter_test_flags(letter, LETTER_REC::CHOSEN));
  EXPECT_TRUE(letter_test_flags(space, LETTER_REC::CHOSEN));
  EXPECT_TRUE(text.region.chosen_words[0].reading->entries[0].choice->test(CHOICE::Opt));
  EXPECT_FALSE(other.test(CHOICE::Opt));
  int spaces = 0;
  for (const CHOICE* choice : space.candidates) spaces += choice->test(CHOICE::Opt);
  EXPECT_EQ(spaces, 1);
}

TEST(ReadingMarks, ParenthesesOfAListAreNoJunk) {
  for (const std::size_t count : {4u, 5u, 8u}) {
    Words text;
    for (std::size_t i = 0; i < count; ++i) {
      const i32 y = 50 * static_cast<i32>(i);
      text.add(')', {800, y, 810, y + 30});
    }
    text.add('(', {800, 900, 810, 930});
    text.add(')', {400, 950, 410, 980});  // elsewhere on the page
    for (const REGION_WORD& word : text.region.chosen_words) word_alt_set_flag(*word.alternative, WORD_ALT::JUNK);
    // Leaves the column of four and the '(', and all five must stay junk. From five on the column
    // loses the flag, while '(' and the distant ')' keep it.
    if (count == 4) text.region.chosen_words.pop_back();
    CheckLegalParentheses(text.blocks);
    for (std::size_t i = 0; i < text.region.chosen_words.size(); ++i)
      EXPECT_EQ(text.is_junk(i), count == 4 || i >= count) << count << " parentheses, word " << i;
  }
}

}  // namespace
}  // namespace zenk
