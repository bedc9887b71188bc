#include "Engine/words/repair/gap_judge.h"

#include <gtest/gtest.h>

#include <string_view>
#include <vector>

#include "Engine/classifiers/pack/language_pack.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

// What becomes of the gap behind the figures that begin the word.
CHANGE behind_figures(std::u16string_view word, bool are_raised, bool starts_line = true) {
  constexpr i16 BASELINE = 40, X_LINE = 20, RAISED = 26;
  LATTICE letters(word);
  WORD_REC record;
  WORD_ALT alternative;
  alternative.first_word = alternative.last_word = &record;
  std::vector<TEXT_LETTER> text;
  std::size_t behind = 0;
  for (std::size_t i = 0; i < word.size(); ++i) {
    CLUMP& clump = *letters.clumps[i];
    clump.baseline = BASELINE, clump.x_line = X_LINE;
    LETTER_REC& letter = *clump.letters.front();
    if (word[i] < u'A') behind = i + 1, letter.box.y1 = are_raised ? RAISED : BASELINE;
    text.push_back({&letter, letter.chosen, &alternative, 0, static_cast<int>(i)});
  }
  text.front().starts_line = starts_line;
  return GAP_JUDGE(letters.region, language_pack(), text).by_font(behind);
}

}  // namespace

// Its text follows the number of a footnote as closely as letters follow each other.
TEST(GapJudge, PartsTheNumberOfAFootnoteFromItsText) {
  EXPECT_EQ(behind_figures(u"12See", true), CHANGE::SPLIT);
  EXPECT_EQ(behind_figures(u"12See", false), CHANGE::NONE);
  EXPECT_EQ(behind_figures(u"12See", true, false), CHANGE::NONE);
}
