/*
 * Compares whole texts and checks the counters that this leaves, then checks on single words how a
 * misreading is explained. The counting tests build a COMPARED_TEXTS, whose constructor loads both
 * sides and runs the comparison, so that a test has only to read the result. Counts of words come
 * from `set.str`, while text that stands elsewhere is counted in `set.zone`. The last test calls
 * text_confusions directly and needs no files.
 */
#include "Engine/truth/difference_report.h"
#include "tests/truth/compared_texts.h"

namespace zenk {
namespace {

constexpr std::string_view PAGE =
    "It was the first morning of spring, and nobody had\n"
    "thought of closing the window before the rain came.\n"
    "Water stood on the kitchen floor; a chair had fallen,\n"
    "and somewhere under the table a kitten complained.\n"
    "\n"
    "Two letters lay unopened beside the bread. One came\n"
    "from London, the other bore no stamp whatsoever.\n";

// Replaces the first place where `from` stands. It must occur in PAGE: otherwise the expectation
// fails, and replace throws std::out_of_range for the position npos.
std::string changed(std::string_view from, std::string_view to) {
  std::string text(PAGE);
  const std::size_t at = text.find(from);
  EXPECT_NE(at, text.npos) << from;
  return text.replace(at, from.size(), to);
}

TEST(Comparison, CountsWhatWasChangedAndNothingElse) {
  struct CASE {
    const char* what;
    std::string read;
    // Only `regrouped` has a default, so the rows that expect no regrouping can stop after six
    // numbers.
    i32 misread, split, joined, lost, added, moved, regrouped = 0;
  };
  // The counts are of words, not of edits: one space lost makes 2 joined words, one space too many
  // makes 1 split word, and the line left out costs its 8 words. A word taken out and put in at
  // the start counts as moved, neither as lost nor as added.
  const CASE cases[] = {
      {"nothing", std::string(PAGE), 0, 0, 0, 0, 0, 0},
      {"a letter", changed("kitchen", "kitehen"), 1, 0, 0, 0, 0, 0},
      {"a word without a letter in common", changed("chair", "%$&"), 1, 0, 0, 0, 0, 0},
      {"case", changed("London", "london"), 1, 0, 0, 0, 0, 0},
      {"a space more", changed("unopened", "uno pened"), 0, 1, 0, 0, 0, 0},
      {"a space less", changed("kitchen floor", "kitchenfloor"), 0, 0, 2, 0, 0, 0},
      {"a space elsewhere", changed("the first", "thef irst"), 0, 0, 0, 0, 0, 0, 1},
      {"a word less", changed("somewhere ", ""), 0, 0, 0, 1, 0, 0},
      {"a word less, whose last letter ends the one before it", changed("somewhere under", "somewhere"), 0, 0, 0, 1, 0,
       0},
      {"a word more", changed("the rain", "the 4711 rain"), 0, 0, 0, 0, 1, 0},
      {"a line less", changed("and somewhere under the table a kitten complained.\n", ""), 0, 0, 0, 8, 0, 0},
      {"a word elsewhere", changed("spring, ", "").replace(0, 0, "spring, "), 0, 0, 0, 0, 0, 1},
  };
  for (const CASE& c : cases) {
    const COMPARED_TEXTS texts(PAGE, c.read);
    SCOPED_TRACE(c.what);
    EXPECT_EQ(texts.count(COUNT_MATCH_TOTAL), c.misread);
    EXPECT_EQ(texts.count(COUNT_SPLIT_IN), c.split);
    EXPECT_EQ(texts.count(COUNT_JOIN_IN), c.joined);
    EXPECT_EQ(texts.count(COUNT_DROP), c.lost);
    EXPECT_EQ(texts.count(COUNT_ADD), c.added);
    EXPECT_EQ(texts.count(COUNT_MISCLV_GRP), c.regrouped);
    EXPECT_EQ(std::abs(texts.set.zone.count(COUNT_MATCH_TOTAL)), c.moved);
  }
}

TEST(Comparison, FindsTheLinesOfColumnsInAnotherOrder) {
  std::string left, right, across;
  for (int i = 0; i < 40; ++i) {
    // The numbers, 1000, 1037, 1074 and so on, make each line differ from the others of its
    // column, so a line has just one true partner.
    const std::string number = std::to_string(1000 + 37 * i);
    left += "left" + number + " of the old town\n";
    right += "right" + number + " by the new harbour\n";
    across += "left" + number + " of the old town\nright" + number + " by the new harbour\n";
  }
  // Each column has 40 lines of 5 words, so both comparisons must find all 2 * 40 * 5 = 400 words.
  // In `columns` the two blocks change places, which counts as one move; in `rows` the lines of
  // both alternate.
  const COMPARED_TEXTS columns(left + "\n" + right, right + "\n" + left), rows(left + "\n" + right, across);
  EXPECT_EQ(columns.count(COUNT_OK), 400);
  EXPECT_EQ(std::abs(columns.set.zone.count(COUNT_MATCH_TOTAL)), 1);
  EXPECT_EQ(rows.count(COUNT_OK), 400);
}

TEST(Comparison, TakesAnythingWhereTheTruthAllowsIt) {
  // A lone "~" takes the whole word "300", and the one in "J~n" takes the letters "onatha", so all
  // 6 words are right.
  const COMPARED_TEXTS texts("paid ~ pounds to J~n Smith", "paid 300 pounds to Jonathan Smith");
  EXPECT_EQ(texts.count(COUNT_OK), 6);
}

TEST(Comparison, TellsHowLettersWereConfused) {
  struct CASE {
    std::u16string truth, read;
    CAUSE cause;
    std::u16string from, to;
  };
  // A pair such as "rn" read as "m" must come out as one confusion of two letters with one, not as
  // a wrong letter and a lost one. Hence exactly one entry is expected for each case.
  const CASE cases[] = {
      {u"kitchen", u"kitehen", CAUSE::WRONG_LETTER, u"c", u"e"},
      {u"modern", u"modem", CAUSE::LETTERS_JOINED, u"rn", u"m"},
      {u"modem", u"modern", CAUSE::LETTER_SPLIT, u"m", u"rn"},
      {u"these", u"thee", CAUSE::LETTER_LOST, u"s", u""},
      {u"of", u"of'", CAUSE::LETTER_ADDED, u"", u"'"},
      {u"in time", u"intime", CAUSE::SPACE_LOST, u" ", u""},
      {u"intime", u"in time", CAUSE::SPACE_ADDED, u"", u" "},
  };
  for (const CASE& c : cases) {
    const std::vector<CONFUSED_TEXT> found = text_confusions(c.truth, c.read);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].cause, c.cause);
    EXPECT_EQ(found[0].truth, c.from);
    EXPECT_EQ(found[0].read, c.to);
  }
  // Curly quotes, the dash and the curly apostrophe count as equal to their typewriter forms, so
  // no confusion is left.
  EXPECT_TRUE(text_confusions(u"\u201cwell\u201d \u2013 I\u2019m", u"\"well\" - I'm").empty());
}

}  // namespace
}  // namespace zenk
