/*
 * Builds small lattices by hand and searches them for a given text. A letter spans one or more
 * clumps and offers candidates, and a search strings candidates together from the start node to
 * the end node. spell_cost grades how far the text is from what the lattice offers, with 0 for a
 * full match. spell_exact_path and spell_word_choice return the path or reading itself, or nothing
 * where the text does not fit.
 */
#include "Engine/words/search/spelling.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "host/base/strings.h"
#include "tests/words/lattice.h"

using namespace zenk;
using namespace std::string_view_literals;

namespace {

std::vector<u16> codes(std::u16string_view text) { return {text.begin(), text.end()}; }

}  // namespace

TEST(Spelling, CostsWhatItsWorstLetterCosts) {
  LATTICE word(4);
  word.letter(0, 1, {{u"c"}});
  word.letter(1, 2, {{u"0"}});
  // Clumps 2 and 3 are one m here and a separate r and n below, so c0m and c0rn both cost 0.
  word.letter(2, 4, {{u"m"}, {u"rn", -500, CHOICE::AMBI}});
  word.letter(2, 3, {{u"r"}});
  word.letter(3, 4, {{u"n"}, {u"\x0f", -300000}});
  struct Row {
    std::u16string_view text;
    int cost;
  };
  const Row rows[] = {{u"c0m", 0}, {u"c0rn", 0}, {u"cOm", 2}, {u"C0m", 3},
                      {u"c0r", 6}, {u"cm", 8},   {u"xm", 9},  {u"c0mm", 9}};
  for (const Row& row : rows) {
    WORD_CHOICE reading;
    EXPECT_EQ(spell_cost(codes(row.text), word.start(), &word.end(), &reading), row.cost) << utf8(row.text);
    if (row.cost < 6) {
      std::size_t length = 0;
      // Codes are summed and not entries, since one entry may hold two codes, as the candidate rn
      // does.
      for (const WORD_ENTRY& entry : reading.entries) length += entry.choice->count;
      EXPECT_EQ(length, row.text.size());
    }
  }
  // Without the two letters the proposed confusion is all there is.
  word.clumps[2]->letters.front()->candidates.delete_all();
  EXPECT_EQ(spell_cost(codes(u"c0rn"), word.start(), &word.end()), 4);
}

TEST(Spelling, SkipsFewLetters) {
  LATTICE word(u"a.b-,c");
  // Three of six letters are skipped here, at most two in a row; below it is three of five, in one
  // run, and that is too many.
  EXPECT_EQ(spell_cost(codes(u"abc"), word.start(), &word.end()), 7);
  LATTICE longer(u"a...b");
  EXPECT_EQ(spell_cost(codes(u"ab"), longer.start(), &longer.end()), SPELL_IMPOSSIBLE);
}

TEST(Spelling, ExactPathTakesNoLookAlikes) {
  LATTICE word(3);
  word.letter(0, 1, {{u"r"}});
  word.letter(0, 2, {{u"m"}});
  // The suffix sv keeps this text one code long; a plain literal would end at its null and be
  // empty.
  word.letter(1, 2, {{u"n"}, {u"\0"sv, -300000, CHOICE::SYSTEM}});
  word.letter(2, 3, {{u"o"}});
  const auto reading = spell_word_choice(codes(u"rno"), word.start(), &word.end());
  ASSERT_TRUE(reading);
  EXPECT_EQ(reading->text, u"rno");
  EXPECT_EQ(spell_exact_path(codes(u"mo"), word.start(), &word.end()).size(), 2u);
  EXPECT_EQ(spell_exact_path(codes(u"ro"), word.start(), &word.end()).size(), 3u);  // one letter is skipped
  EXPECT_TRUE(spell_exact_path(codes(u"m0"), word.start(), &word.end()).empty());
  EXPECT_FALSE(spell_word_choice(codes(u"mox"), word.start(), &word.end()));
}

// A long word of letters that all fit must not be searched over and over.
TEST(Spelling, StaysQuickOnLongWords) {
  const std::u16string text(60, u'l');
  LATTICE word{std::u16string_view(text)};
  // Two clumps can give one to three codes, so a great many paths meet at the same clump and text
  // position. The x fits nowhere, and the search learns this only after sixty letters that fit.
  for (int i = 0; i + 2 <= 60; ++i) word.letter(i, i + 2, {{u"l"}, {u"ll"}, {u"lll"}});
  EXPECT_EQ(spell_cost(codes(text + u"x"), word.start(), &word.end()), SPELL_IMPOSSIBLE);
  EXPECT_TRUE(spell_exact_path(codes(text + u"x"), word.start(), &word.end()).empty());
}
