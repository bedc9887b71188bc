// What the font manager makes of its samples.
#include <gtest/gtest.h>

#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/fonts/font_gaps.h"
#include "Engine/words/fonts/font_merging.h"
#include "Engine/words/fonts/font_samples.h"
#include "Engine/words/fonts/stroke_grid.h"
#include "Engine/words/fonts/student_tests.h"

namespace zenk {
namespace {

FONT_MEASURE measure_of(std::initializer_list<f64> values, bool tentative = false) {
  FONT_MEASURE measure;
  for (const f64 value : values) fontstat_entry_add(measure, value, tentative);
  return measure;
}

TEST(FontStatistics, MeasuredSamplesReplaceExpectedOnes) {
  FONT_MEASURE height = measure_of({10, 12, 14}, true);
  EXPECT_EQ(height.mean, 12);
  // Tentative samples are counted below zero: three of them make -3.
  EXPECT_EQ(height.count, -3);
  // The first measured sample throws the three expected ones away instead of joining them; the
  // mean would be 14 otherwise.
  fontstat_entry_add(height, 20);
  EXPECT_EQ(height.mean, 20);
  EXPECT_EQ(height.count, 1);
  EXPECT_EQ(height.sd, 0);
  fontstat_entry_add(height, 50, true);
  EXPECT_EQ(height.mean, 20);

  // 20 joins 23 and 26: the mean is 69 / 3 = 23, and the deviations of 3, 0 and 3 give sqrt(18 /
  // 2) = 3, divided by one less than the count.
  fontstat_entry_merge(height, measure_of({23, 26}));
  EXPECT_EQ(height.mean, 23);
  EXPECT_EQ(height.count, 3);
  EXPECT_FLOAT_EQ(height.sd, 3);
}

TEST(FontStatistics, TellSamplesThatDiffer) {
  // The sign carries the answer: above zero the samples agree, below zero they differ, and zero
  // means that there are too few to tell.
  const FONT_MEASURE heights = measure_of({19, 20, 20, 20, 21, 20, 20});
  EXPECT_EQ(fontmgr_t_test_value(heights, 20, 0.5f), 2);
  EXPECT_EQ(fontmgr_t_test_value(heights, 23, 0.5f), -2);
  EXPECT_EQ(fontmgr_t_test_value(measure_of({20}), 90, 0.5f), 0);  // one sample says nothing
  EXPECT_EQ(fontmgr_t_test_two(heights, measure_of({20, 20, 21}), 0.5f), 1);
  EXPECT_EQ(fontmgr_t_test_two(heights, measure_of({24, 25, 24}), 0.5f), -1);
  EXPECT_EQ(fontmgr_t_test_two(measure_of({20}), measure_of({90}), 0.5f), 0);
}

TEST(FontStatistics, GapsBetweenWordsFollowFromThoseBetweenLetters) {
  FONTSTAT font;
  font.gap_unit = 15;
  font.max_width = 30;
  font.max_inner_gap = 6;
  fontstat_set_gap_ranges(font);
  fontstat_gap_windows(font);  // nothing was measured
  EXPECT_FLOAT_EQ(font.letter_gap, 6);
  EXPECT_FLOAT_EQ(font.letter_gap_sd, 0.5f);
  // With no samples, 21 is the letter gap of 6 and the gap_unit of 15 together.
  fontstat_word_gap_estimate(font);
  EXPECT_FLOAT_EQ(font.word_gap, 21);

  for (const i32 gap : {2, 3, 3, 3, 4, 25}) font.letter_gap_hist.add(gap);  // the last one is a space that was missed
  fontstat_gap_windows(font);
  EXPECT_FLOAT_EQ(font.letter_gap, 3);
  EXPECT_EQ(font.letter_gap_count, 5);
  // The 40 is left out, as it would lift the mean from 12 to 19.
  for (const i32 gap : {11, 12, 13, 40}) font.word_gap_hist.add(gap, 10);
  fontstat_word_gap_estimate(font);
  EXPECT_FLOAT_EQ(font.word_gap, 12);
}

TEST(FontStatistics, AFontWithoutGapsTakesThoseOfItsLike) {
  FONTSTAT_TABLE table;
  FONT_LIST fonts;
  for (const f32 height : {20.0f, 30.0f, 22.0f}) {
    // Indices begin at 1, and size() is read before the font is added.
    fonts.push_back(std::make_unique<FONTSTAT>(static_cast<i32>(fonts.size()) + 1, 0));
    fonts.back()->x_height.mean = height;
  }
  fonts[0]->word_gap = 10, fonts[0]->letter_gap = 2;
  fonts[0]->word_gap_count = fonts[0]->letter_gap_count = 50;
  fonts[2]->word_gap = 40, fonts[2]->letter_gap = 8;
  fonts[2]->word_gap_count = fonts[2]->letter_gap_count = 50;
  fonts[2]->italic_vote = 5;  // nearer in height, but of another kind
  fontstat_table_take(table, std::move(fonts), {});
  // Font 2 has no gaps. Font 3 is nearer to its x-height of 30 but italic, so font 1 lends its
  // own, scaled by 30 / 20: 10 becomes 15 and 2 becomes 3.
  EXPECT_FLOAT_EQ(fontstat_gap_estimate(table, 2), 15);
  EXPECT_FLOAT_EQ(fontstat_gap_estimate_b(table, 2), 3);
  EXPECT_EQ(fontstat_gap_estimate(table, 9), 0);
}

TEST(FontStatistics, MergedFontsGiveTheirWordsAway) {
  FONT_LIST fonts;
  for (i32 i = 1; i <= 4; ++i) fonts.push_back(std::make_unique<FONTSTAT>(i, 0));
  fontstat_merge(*fonts[0], *fonts[1]);
  fontstat_merge(*fonts[1], *fonts[2]);  // and so the first one gets it
  POLY_REGN region;
  for (i32 i = 0; i <= 4; ++i) {
    auto* word = new WORD_REC;
    word->word_value = i;
    region.words.append_at_end(word);
  }
  POLY_REGN* const regions[] = {&region};
  // Fonts 2 and 3 end in font 1, so font 4 moves up to index 2; the words follow, and 0, which
  // names no font here, stays.
  fontmgr_remap_fonts(regions, fonts);
  EXPECT_EQ(fonts.size(), 2u);
  std::vector<i32> indices;
  for (const WORD_REC* word : region.words) indices.push_back(word->word_value);
  EXPECT_EQ(indices, (std::vector<i32>{0, 1, 1, 1, 2}));
}

TEST(FontStatistics, DarkPrintIsKnownByItsSurroundings) {
  POLY_REGN region;
  region.box = {0, 0, 899, 449};
  POLY_REGN* const regions[] = {&region};
  STROKE_GRID grid = fontmgr_grid_build(regions);
  EXPECT_EQ(grid.columns, 6);
  // Only the first cell is filled, so the lookups below take their 0.5 from it. Six columns over
  // 900 pixels are 150 each, which puts 299 in the second.
  fontmgr_grid_lookup(grid, 0, 0) = {.mean = 0.5f, .count = 4};
  EXPECT_FLOAT_EQ(fontmgr_grid_lookup(grid, 299, 100).mean, 0.5f);
  EXPECT_FLOAT_EQ(fontmgr_grid_lookup(grid, 5000, 5000).mean, 0.5f);  // far off the page: the last cell
}

}  // namespace
}  // namespace zenk
