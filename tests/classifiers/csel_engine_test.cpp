// csel on letters drawn by hand, with the knowledge that is shipped.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Engine/classifiers/csel/csel_engine.h"
#include "host/base/log.h"
#include "tests/classifiers/bit_picture.h"

namespace zenk {
namespace {

// As wide as it is high, with empty corners and a single hole, which makes the expected features
// easy to work out.
const std::vector<std::string> RING = {"  ####  ", " ##  ## ", "##    ##", "##    ##",
                                       "##    ##", "##    ##", " ##  ## ", "  ####  "};

TEST(GlyphFeatures, MeasureInkPlaceAndHoles) {
  // Points of 5 pixels make the ring 40 by 40, with its foot on the baseline.
  const GLYPH_FEATURES ring = glyph_features(picture(RING, 5, 0, 8));
  EXPECT_EQ(ring.holes, 1);
  EXPECT_EQ(ring.width, 40);
  EXPECT_EQ(ring.values[0], 0) << "the corner is paper";
  // Cells run in rows of five, so this is the leftmost one of the fourth row, and 50 means full of
  // ink.
  EXPECT_EQ(ring.values[3 * 5], 50) << "the side is ink";
  // 128 stands for no difference: the ring is as wide as high, and BOTTOM below has the same value
  // because it ends on the baseline.
  EXPECT_EQ(ring.values[GLYPH_FEATURES::WIDE], 128);
  EXPECT_EQ(ring.values[GLYPH_FEATURES::TOP], 168);
  EXPECT_EQ(ring.values[GLYPH_FEATURES::BOTTOM], 128);
  EXPECT_EQ(ring.values[GLYPH_FEATURES::WIDTH], 25);
  // Cells' borders run through pixels: the shares of a whole ink are full all the same.
  const GLYPH_FEATURES block = glyph_features(picture({"###", "###"}, 1, 0, 0));
  for (int i = 0; i < GLYPH_FEATURES::CELLS; ++i) EXPECT_EQ(block.values[i], 50);
  // The x-line and the baseline were both given as 0, and picture() then clears the line flags.
  EXPECT_FALSE(block.has_lines);
  // Paper around the ink counts for nothing, and a hole of two pixels is dirt.
  const GLYPH_FEATURES framed =
      glyph_features(picture({"        ", "  ##### ", "  #  ## ", "  ##### ", "        "}, 1, 0, 4));
  EXPECT_EQ(framed.left, 2);
  EXPECT_EQ(framed.top, 1);
  EXPECT_EQ(framed.width, 5);
  EXPECT_EQ(framed.holes, 0);
  // Without any ink the width is 0, which callers can test for.
  EXPECT_EQ(glyph_features(picture({"   "}, 1, 0, 1)).width, 0);
}

TEST(GlyphFeatures, DoNotChangeBeyondOneWord) {
  // At 4 pixels a point the ring is 32 wide and fills exactly one word in a row; at 40 it is 320
  // wide and takes ten.
  const GLYPH_FEATURES small = glyph_features(picture(RING, 4, 0, 8)), large = glyph_features(picture(RING, 40, 0, 8));
  EXPECT_EQ(small.values, large.values);
  EXPECT_EQ(small.holes, large.holes);
}

class Csel : public testing::Test {
 protected:
  // The whole way of a glyph: features first, then the search, then the check that may alter the
  // result in place. It needs csel_page_init on the engine before.
  CSEL_RESULT read(const GLYPH_BITS& bits) {
    const CSEL_GLYPH glyph = csel_fill_result(bits);
    CSEL_RESULT result = csel_classify_message(engine, glyph);
    csel_context_check(engine, glyph, result);
    return result;
  }
  CSEL_ENGINE engine;
};

TEST_F(Csel, ReadsLetters) {
  csel_page_init(engine, 0);
  EXPECT_EQ(read(picture(RING, 3, 0, 8))[0].code, 'o');
  EXPECT_EQ(
      read(picture({"##", "##", "##", "##", "##", "##", "##", "##", "##", "##", "##", "##", "##", "##"}, 2, 4, 14))[0]
          .code,
      'l');
  // The x-line is 8 points above the picture and the baseline at its foot, so this small square
  // lies at the bottom of the line, where a stop belongs.
  EXPECT_EQ(read(picture({"##", "##"}, 2, -8, 2))[0].code, '.');
  // The bar of the l above with its third and fourth rows blank: the gap alone makes it an i.
  const CSEL_RESULT i =
      read(picture({"##", "##", "  ", "  ", "##", "##", "##", "##", "##", "##", "##", "##", "##", "##"}, 2, 4, 14));
  EXPECT_EQ(i[0].code, 'i');
}

TEST_F(Csel, RejectsWhatIsNoLetter) {
  csel_page_init(engine, 0);
  const CSEL_RESULT grid =
      read(picture({"# # # # # # # #", " # # # # # # # ", "# # # # # # # #", " # # # # # # # "}, 5, 0, 4));
  // Fatal, because the lines below index the first entry.
  ASSERT_EQ(grid.size(), 1);
  EXPECT_EQ(grid[0].code, CODE_REJECT);
  EXPECT_EQ(grid[0].score, 255);
  EXPECT_EQ(read(picture({"  "}, 4, 0, 1))[0].code, CODE_REJECT) << "an empty image";
}

TEST_F(Csel, ScoresOneCode) {
  csel_page_init(engine, 0);
  const GLYPH_BITS bits = picture(RING, 3, 0, 8);
  const CSEL_GLYPH ring = csel_fill_result(bits);
  const i32 o = csel_classify_as_code(engine, 'o', ring), capital = csel_classify_as_code(engine, 'O', ring);
  EXPECT_EQ(o, capital) << "look-alikes share a shape";
  EXPECT_LT(o, csel_classify_as_code(engine, 'x', ring));
  // A code that has no shape gets its own value, so it cannot be mistaken for a bad match.
  EXPECT_EQ(csel_classify_as_code(engine, 20, ring), CSEL_NO_SCORE);
}

TEST_F(Csel, TellsItalicFromUpright) {
  // The sign tells the style: below 0 is upright, above 0 is italic, and 0 is no opinion.
  const GLYPH_BITS upright = picture({"##", "##", "##", "##", "##", "##"}, 4, 0, 6);
  const GLYPH_BITS italic = picture({"  ##", "  ##", " ## ", " ## ", "##  ", "##  "}, 4, 0, 6);
  EXPECT_LT(csel_style_test(csel_fill_result(upright), 'l'), 0);
  EXPECT_GT(csel_style_test(csel_fill_result(italic), 'l'), 0);
  EXPECT_EQ(csel_style_test(csel_fill_result(italic), '.'), 0) << "a dot says nothing";
}

TEST_F(Csel, NeedsAPage) {
  const GLYPH_BITS bits = picture(RING, 3, 0, 8);
  // No csel_page_init has run on this engine yet, so there is nothing to search, and it halts.
  EXPECT_THROW(csel_classify_message(engine, csel_fill_result(bits)), HaltError);
  ::setenv("ZENK_DATA", "/nowhere", 1);
  // The folder is looked up in the environment at each start of a page. The variable belongs to
  // the whole process, so it is removed again below, before other tests can meet it.
  EXPECT_THROW(csel_page_init(engine, 0), HaltError);
  ::unsetenv("ZENK_DATA");
  // The same engine starts after the failed attempt, so a failure does not spoil it.
  EXPECT_NO_THROW(csel_page_init(engine, 1)) << "languages without a file of their own use the English one";
}

}  // namespace
}  // namespace zenk
