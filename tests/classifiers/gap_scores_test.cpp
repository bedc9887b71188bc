/*
 * Checks the distances that gap_score expects between two neighbouring letters. The fixture lays
 * out two letters 20 wide and puts one font with known gaps into the shared font table; between()
 * then gives the two letters their characters and asks for the score. Tests change the font or the
 * class models between calls, so the order of their lines matters.
 */
#include "Engine/classifiers/pack/gap_scores.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/characters/font_statistics.h"
#include "tests/classifiers/read_letters.h"

namespace zenk {
namespace {

class GapScores : public testing::Test {
 protected:
  GapScores() : line(2) {
    auto font = std::make_unique<FONTSTAT>();
    font->word_gap = 10, font->word_gap_sd = 3;
    font->letter_gap = 2, font->letter_gap_sd = 1;
    page_fonts().fonts.clear();
    page_fonts().fonts.push_back(nullptr);
    // The font sits at place 1, behind an empty place 0, and word.font_index points to it.
    page_fonts().fonts.push_back(std::move(font));
    word.font_index = 1;
  }
  // The font table is shared by the whole program, so the font must not outlast the test.
  ~GapScores() override { fontstat_table_clear(page_fonts()); }

  std::optional<GAP_SCORE> between(char16_t left, char16_t right, f32 pitch = 0) {
    const CHOICE a = choice_init(CHOICE::CSEL, 0, left), b = choice_init(CHOICE::CSEL, 0, right);
    return gap_score(line.pack, {a, *line.letters[0], word}, {b, *line.letters[1], word}, line.region, pitch, 0);
  }

  READ_LETTERS line;
  WORD_ALT word;
};

TEST_F(GapScores, TheLimitIsAsManySpreadsFromLettersAsFromSpaces) {
  // The limit lies t - 2 letter spreads of 1 from the letter gap and (10 - t) / 3 word spreads
  // from the word gap; both are 2 at t = 4. With a word spread of 1 they meet at 6.
  EXPECT_DOUBLE_EQ(between('a', 'b')->threshold, 4);
  page_fonts().fonts[1]->word_gap_sd = 1;
  EXPECT_DOUBLE_EQ(between('a', 'b')->threshold, 6);
  page_fonts().fonts.clear();
  EXPECT_FALSE(between('a', 'b'));
}

TEST_F(GapScores, PairsKeepTheirOwnDistance) {
  const auto class_of = [&](char16_t code) {
    return static_cast<std::size_t>(LangPackClassOf(line.pack, choice_init(0, 0, code)));
  };
  std::vector<LP_CLASS_MODEL>& models = line.pack.class_models[2];
  models[class_of('A')].right = {.slope = 0.1f, .offset = -1};
  models[class_of('V')].left = {.slope = 0.1f, .offset = -2};
  EXPECT_FLOAT_EQ(between('A', 'V')->pair_gap, 0);  // 0.2 of a space, and the nearer of both sides
  // A term in the model of A that names the class of V applies to this pair and moves its distance
  // from 0 to 3.
  models[class_of('A')].terms = {{.other = static_cast<i32>(class_of('V')), .slope = -0.3f}};
  EXPECT_FLOAT_EQ(between('A', 'V')->pair_gap, 3);
  EXPECT_FLOAT_EQ(between(u'\u2022', 'V')->pair_gap, 0);
}

TEST_F(GapScores, DigitsOfOnePitchLeaveTheirPlaceFree) {
  // A pitch of 30 leaves 10 pixels free around a digit 20 wide, 5 on either side. Without a pitch,
  // the next line expects nothing extra.
  EXPECT_FLOAT_EQ(between('4', '7', 30)->pair_gap, 2 * (1 + 5));  // each is 20 wide
  EXPECT_FLOAT_EQ(between('4', '7')->pair_gap, 0);
}

}  // namespace
}  // namespace zenk
