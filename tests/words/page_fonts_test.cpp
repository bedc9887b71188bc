// The fonts that recognition tells apart on a drawn page, and what it learns of each.
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/blocking/letter_preparation.h"
#include "Engine/blocking/lines/line_clump_links.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/words/page_languages.h"
#include "Engine/words/word_stages.h"
#include "host/text/characters.h"
#include "tests/blocking/read_page.h"

namespace zenk {
namespace {

constexpr const char* TEXT =
    "The harbour lay quiet until the morning ferry came round the point with its lamps still burning. Nobody on the "
    "quay had expected such weather in the middle of June, and the old pilot said so to everyone who would listen.";

// The font that most words between two rows have.
const FONTSTAT* font_between(std::span<POLY_REGN* const> regions, i32 top, i32 bottom) {
  // A word's word_value is used as the index of its font, so there is one counter per font.
  std::vector<i32> words(page_fonts().fonts.size());
  for (const POLY_REGN* region : regions)
    for (const WORD_REC* word : region->words)
      if (word->first_clump && word->box.y0 >= top && word->box.y1 <= bottom) ++words[word->word_value];
  // On a tie the font with the lower index wins. If no word lies between the rows, that is font 0,
  // so a wrong range shows up in the comparisons below and not here.
  return fontstat_get(page_fonts(), static_cast<i32>(std::ranges::max_element(words) - words.begin()));
}

TEST(PageFonts, AreToldApartBySizeWeightAndSlant) {
  drawn::Page description{.width = 420, .height = 400};
  // The three paragraphs share one text, so differences in what is measured come from the font and
  // not from the letters.
  description.add(drawn::Text{.paragraphs = {{.text = TEXT, .font = {.size = 18, .bold = true}},
                                             {.text = TEXT, .font = {.size = 11}, .space_above = 20},
                                             {.text = TEXT, .font = {.size = 11, .italic = true}, .space_above = 20}},
                              .columns = {{40, 40, 340, 340}}});
  const drawn::Drawing drawing = drawn::draw(description, {});
  CPage languages;
  languages.SetEnabledLanguages(std::vector<i32>{LANG_ENGLISH});
  // The pack is loaded before the page is read, and the recognizers before the word pipeline runs,
  // because each step builds on the one before.
  ASSERT_EQ(LoadLangPack(languages), ERR_OK);
  ReadPage page(drawing.bw);
  ASSERT_EQ(ReloadRecognizers(languages, 300), ERR_OK);
  // Lines need their clumps before the pipeline can form words, and words carry the font numbers
  // that are counted later.
  for (POLY_REGN* region : page.texts) lines_take_clumps(*region);
  attach_clumps_to_lines(page.texts);
  ASSERT_EQ(run_word_pipeline(page.texts, nullptr), ERR_OK);

  std::vector<const FONTSTAT*> fonts;  // of each paragraph
  i32 top = 0;
  for (const drawn::Line& line : drawing.lines)
    if (line.ends_paragraph) {
      // Reaches 10 rows below the last line, so that boxes hanging a little lower still count. The
      // next paragraph starts from the same row, which leaves no gap between the ranges.
      const i32 bottom = line.box.bottom + 10;
      fonts.push_back(font_between(page.texts, top, bottom));
      top = bottom;
    }
  // Must hold before the three fonts are taken by index below.
  ASSERT_EQ(fonts.size(), 3u);
  const FONTSTAT *heading = fonts[0], *text = fonts[1], *italic = fonts[2];
  ASSERT_TRUE(heading && text && italic);

  // Weight and slant are checked by sign: the bold heading lies above zero and the plain text
  // below it.
  EXPECT_GT(heading->rel_boldness, 0);
  EXPECT_LT(text->rel_boldness, 0);
  EXPECT_GT(italic->italic_vote, 0);
  EXPECT_LE(text->italic_vote, 0);
  // Sizes 18 and 11 give a ratio of about 1.64 between the x-heights. The gaps that follow are in
  // pixels at 300 dots per inch: 11 points are about 45.8, a quarter of which is about 11.5.
  EXPECT_NEAR(heading->x_height.mean / text->x_height.mean, 18.0 / 11, 0.1);
  // A space of this face is a quarter of its size.
  EXPECT_NEAR(text->word_gap - text->letter_gap, 11 * 300 / 72.0 / 4, 4);
  EXPECT_LT(text->letter_gap, 6);

  // Fonts, classifiers and the current page outlive the test, and the page is a local variable, so
  // nothing may go on pointing at it.
  ClearRecognitionData();
  classset_shutdown(classifier_set());
  set_current_page(nullptr);
}

}  // namespace
}  // namespace zenk
