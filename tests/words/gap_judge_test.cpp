#include "Engine/words/repair/gap_judge.h"

#include <gtest/gtest.h>

#include <memory>
#include <string_view>
#include <vector>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "tests/core/boxed_clumps.h"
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
    if (word[i] >= u'0' && word[i] <= u'9') behind = i + 1, letter.box.y1 = are_raised ? RAISED : BASELINE;
    text.push_back({&letter, letter.chosen, &alternative, 0, static_cast<int>(i)});
  }
  text.front().starts_line = starts_line;
  return GAP_JUDGE(letters.region, language_pack(), text).by_font(behind);
}

}  // namespace

// Its text follows the number of a footnote as closely as letters follow each other.
TEST(GapJudgeOfNotes, PartsTheNumberOfAFootnoteFromItsText) {
  EXPECT_EQ(behind_figures(u"12See", true), CHANGE::SPLIT);
  EXPECT_EQ(behind_figures(u"12/bid", true), CHANGE::SPLIT);  // "Ibid." in italics
  EXPECT_EQ(behind_figures(u"12See", false), CHANGE::NONE);
  EXPECT_EQ(behind_figures(u"12See", true, false), CHANGE::NONE);
}

class GapJudge : public testing::Test {
 protected:
  GapJudge() {
    auto font = std::make_unique<FONTSTAT>();
    font->letter_gap = 2, font->letter_gap_sd = 1;
    font->word_gap = 14, font->word_gap_sd = 1;
    page_fonts().fonts.clear();
    page_fonts().fonts.push_back(nullptr);
    page_fonts().fonts.push_back(std::move(font));
  }
  ~GapJudge() override { fontstat_table_clear(page_fonts()); }

  // What becomes of the gap before a letter. `gaps`: in pixels, before each letter; `usual_gap`: in the line;
  // `is_space`: whether it passes for one.
  static CHANGE judge(std::u16string_view word, const std::vector<int>& gaps, std::size_t at, f32 usual_gap = 0,
                      bool is_space = false) {
    constexpr int LETTER = 16, NARROW = 6;
    LATTICE letters(word);
    LINE_REC line;
    WORD_REC record;
    record.word_value = 1, record.line = &line;
    if (usual_gap > 0) line.stat_entries.push_back({.font = 1, .mean = usual_gap});
    WORD_ALT alternative;
    alternative.first_word = alternative.last_word = &record, alternative.font_index = 1;
    std::vector<TEXT_LETTER> text;
    BOXED_CLUMPS ink{{}};
    int x = 0;
    for (std::size_t i = 0; i < word.size(); ++i) {
      CLUMP& clump = *letters.clumps[i];
      LETTER_REC& letter = *clump.letters.front();
      x += gaps[i];
      letter.box.x0 = static_cast<i16>(x);
      x += word[i] == u'.' || word[i] == u',' || word[i] == u'l' ? NARROW : LETTER;
      letter.box.x1 = static_cast<i16>(x);
      clump.box = letter.box;
      clump.baseline = 40, clump.x_line = 20;
      if (word[i] == u'f') add_arm(clump, ink);
      text.push_back({&letter, letter.chosen, &alternative, 0, static_cast<int>(i)});
    }
    if (is_space) text[at].space = &letters.end();
    return GAP_JUDGE(letters.region, language_pack(), text).by_font(at);
  }
  // The clump has the ink of a stem then, and above the x-line that of an arm.
  static void add_arm(CLUMP& clump, BOXED_CLUMPS& ink) {
    constexpr i16 X_LINE = 20, ARM = 8;
    const I2BOX& box = clump.box;
    clump.baseline = box.y1, clump.x_line = X_LINE;
    ink.add({box.x0, box.y0, static_cast<i16>(box.x1 - ARM), box.y1});
    ink.add({box.x0, box.y0, box.x1, X_LINE - 4});
    for (const CLUMP* part : ink.clumps) clump_add_outlines(clump, part->outlines);
  }
};

TEST_F(GapJudge, LooksForTheSpaceBehindAnFBelowItsArm) {
  EXPECT_NE(judge(u"ofa", {0, 2, 5}, 2), CHANGE::NONE);
  EXPECT_EQ(judge(u"ofa", {0, 2, -6}, 2), CHANGE::NONE);
  EXPECT_EQ(judge(u"ota", {0, 2, 5}, 2), CHANGE::NONE);
}

// A tab or a line set wide has moved the dash away from the word before it.
TEST_F(GapJudge, KnowsTheSpaceBehindADashByItsFont) {
  EXPECT_EQ(judge(u"a-b", {0, 100, 13}, 2), CHANGE::SPLIT);
  EXPECT_EQ(judge(u"a-b", {0, 100, 3}, 2), CHANGE::NONE);
}

// In a typewriter face a full stop has as much room on both sides as a space takes elsewhere.
TEST_F(GapJudge, KeepsFileNamesWhole) {
  EXPECT_EQ(judge(u"mf.cnf", {0, 8, 13, 13, 8, 8}, 3), CHANGE::NONE);
  EXPECT_NE(judge(u"mf.cnf", {0, 2, 2, 13, 2, 2}, 3), CHANGE::NONE);
}

// A "1" that was read as an "l" leaves room before the next figure.
TEST_F(GapJudge, TellsTheEndOfAWordFromAFigure) {
  EXPECT_NE(judge(u"Hall7", {0, 2, 2, 2, 13}, 4), CHANGE::NONE);
  EXPECT_EQ(judge(u"3ll7", {0, 2, 8, 10}, 3), CHANGE::NONE);
}

// In a line of numbers the gaps between figures make letters seem wide apart.
TEST_F(GapJudge, PartsTelephoneNumbers) {
  FONTSTAT& font = *page_fonts().fonts[1];
  font.digit_pitch = 18, font.digit_pitch_count = 9, font.digit_pair_vote = 1;
  font.digit_step = 30, font.digit_step_count = 9;
  EXPECT_EQ(judge(u"0167252", {0, 2, 2, 2, 14, 2, 2}, 4, 12), CHANGE::SPLIT);
  EXPECT_EQ(judge(u"0167252", {0, 2, 2, 2, 5, 2, 2}, 4, 12), CHANGE::NONE);
  EXPECT_EQ(judge(u"0167252", {0, 14, 14, 14, 14, 14, 14}, 4, 12), CHANGE::NONE) << "below a bar code";
}

// Where a line is set tight, a quarter of an x-height parts two words, if the font's letters stand closer still.
TEST_F(GapJudge, KeepsTheNarrowSpacesOfTightLines) {
  EXPECT_NE(judge(u"atom", {0, 2, 5, 2}, 2, 0, true), CHANGE::JOIN);
  EXPECT_EQ(judge(u"atom", {0, 2, 3, 2}, 2, 0, true), CHANGE::JOIN);
  EXPECT_EQ(judge(u"B74", {0, 5, 2}, 1, 0, true), CHANGE::JOIN) << "a code";
}

// What stands before the comma has no thousands to part.
TEST_F(GapJudge, TellsListsOfFiguresFromNumbers) {
  FONTSTAT& font = *page_fonts().fonts[1];
  font.digit_pair_vote = font.digit_punct_vote = 1;
  font.digit_pitch = 18, font.digit_pitch_count = 1;
  EXPECT_EQ(judge(u"1994,326", {0, 2, 2, 2, 2, 10, 2, 2}, 5), CHANGE::SPLIT);
  EXPECT_EQ(judge(u"1994,326", {0, 2, 2, 2, 2, 4, 2, 2}, 5), CHANGE::NONE);
  EXPECT_EQ(judge(u"94,326", {0, 2, 2, 10, 2, 2}, 3), CHANGE::NONE);
}
