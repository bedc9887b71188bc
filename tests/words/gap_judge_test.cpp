#include "Engine/words/repair/gap_judge.h"

#include <gtest/gtest.h>

#include <memory>
#include <string_view>
#include <vector>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/text_line.h"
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

// A tab or a line set wide has moved the dash away from the word before it.
TEST(GapJudge, KnowsTheSpaceBehindADashByItsFont) {
  auto font = std::make_unique<FONTSTAT>();
  font->letter_gap = 2, font->letter_gap_sd = 1;
  font->word_gap = 14, font->word_gap_sd = 1;
  page_fonts().fonts.clear();
  page_fonts().fonts.push_back(nullptr);
  page_fonts().fonts.push_back(std::move(font));

  const auto behind_dash = [](i16 gap) {
    constexpr i16 FAR_AWAY = 100;
    LATTICE letters(u"a-b");
    LINE_REC line;
    WORD_REC record;
    record.word_value = 1, record.line = &line;
    WORD_ALT alternative;
    alternative.first_word = alternative.last_word = &record, alternative.font_index = 1;
    std::vector<TEXT_LETTER> text;
    i16 x = 0;
    for (int i = 0; i < 3; ++i) {
      LETTER_REC& letter = *letters.clumps[i]->letters.front();
      letter.box.x0 = x, letter.box.x1 = static_cast<i16>(x + 16);
      x = static_cast<i16>(letter.box.x1 + (i == 0 ? FAR_AWAY : gap));
      text.push_back({&letter, letter.chosen, &alternative, 0, i});
    }
    return GAP_JUDGE(letters.region, language_pack(), text).by_font(2);
  };
  EXPECT_EQ(behind_dash(13), CHANGE::SPLIT);
  EXPECT_EQ(behind_dash(3), CHANGE::NONE);
  fontstat_table_clear(page_fonts());
}
