// Letters as profiles: on small pictures whose measures can be counted by eye.
#include <gtest/gtest.h>

#include <initializer_list>
#include <string_view>
#include <vector>

#include "Engine/classifiers/glyphs/chain_measures.h"
#include "Engine/classifiers/glyphs/glyph_shapes.h"

namespace zenk {
namespace {

// Draws a glyph from text, '#' being ink. The width is taken from the first row, so the list must
// not be empty and no row may be shorter than the first. The profiles are computed from the bits
// and therefore come last.
GLYPH_PROFILES glyph_of(std::initializer_list<std::string_view> rows) {
  GLYPH_PROFILES glyph;
  glyph.height = static_cast<i32>(rows.size()), glyph.width = static_cast<i32>(rows.begin()->size());
  i32 row = 0;
  for (const std::string_view pixels : rows) {
    glyph.bits[row] = 0;
    for (i32 column = 0; column < glyph.width; ++column)
      if (pixels[column] == '#') glyph.bits[row] |= GLYPH_PROFILES::column_bit(column);
    ++row;
  }
  glyph_profiles_build(glyph);
  return glyph;
}

// Compares just the leading values, those of the rows that the glyph really has.
template <class VALUES_OF>
std::vector<i32> first(const VALUES_OF& values, i32 count) {
  return {values.begin(), values.begin() + count};
}

TEST(GlyphProfiles, MeasureEachRow) {
  const GLYPH_PROFILES glyph = glyph_of({"..#......",  //
                                         ".........",  // a row without ink is as far away as the glyph is wide
                                         ".#.#.....",  // a gap of one pixel is none
                                         ".#.#.....",  //
                                         "#...#..#.",  //
                                         "#...#..#."});
  // The left and right samples count the paper before the first and after the last ink:
  // "..#......" has 2 on the left and 6 on the right.
  EXPECT_EQ(first(glyph.left.sample, 6), (std::vector<i32>{2, 9, 1, 1, 0, 0}));
  EXPECT_EQ(first(glyph.right.sample, 6), (std::vector<i32>{6, 9, 5, 5, 1, 1}));
  EXPECT_EQ(first(glyph.ink.sample, 6), (std::vector<i32>{1, 0, 2, 2, 3, 3}));
  // The first row does have one stroke, but no neighbour agrees with it, so it counts as 0. Gaps
  // of 3 and 2 pixels do separate strokes, which gives 3 in the last two rows.
  EXPECT_EQ(first(glyph.runs.runs, 6), (std::vector<i32>{0, 0, 1, 1, 3, 3})) << "single values are taken for noise";
  // Two rows of six have three strokes, which is 33 percent. Below, 11 inked pixels of 54 make 20
  // percent.
  EXPECT_EQ(glyph.runs.share[3], 33);
  EXPECT_EQ(glyph.ink_percent, 20);
}

TEST(GlyphProfiles, SamplesBecomeStraightPieces) {
  std::vector<i32> corner;
  // The samples climb by one at each step up to 9 and then stay level: one piece at 45 degrees, a
  // bend near sample 9, and a flat piece.
  for (i32 i = 0; i < 20; ++i) corner.push_back(i < 10 ? i : 9);
  POINT_CHAIN chain;
  profile_fit(corner, 20, chain);
  ASSERT_EQ(chain.count, 3);
  EXPECT_NEAR(chain.x[1], 9, 1);
  EXPECT_EQ(chain.angle[0], 45);
  EXPECT_LT(chain.turn[1], -40);

  // As uneven as can be: it must end, with its first and its last sample.
  std::vector<i32> comb;
  for (i32 i = 0; i < GLYPH_SIDE; ++i) comb.push_back(i % 2 ? 60 : i / 2);
  profile_fit(comb, 64, chain);
  EXPECT_LE(chain.count, POINT_CHAIN::MOST_POINTS);
  EXPECT_EQ(chain.x[0], 0);
  EXPECT_EQ(chain.x[chain.segs()], GLYPH_SIDE - 1);
  // One sample is a point without any piece, and fitting must cope with it.
  profile_fit(std::span(comb).first(1), 1, chain);
  EXPECT_EQ(chain.count, 1);
}

// A "c", whose right side has a bay.
TEST(GlyphProfiles, BaysAreMeasuredFromTheirMouth) {
  const GLYPH_PROFILES c = glyph_of({".#######",  //
                                     "########",  //
                                     "###.....",  //
                                     "###.....",  //
                                     "###.....",  //
                                     "###.....",  //
                                     "########",  //
                                     ".#######"});
  // The right samples are 0 0 5 5 5 5 0 0. The bay is 5 deep, measured from the arms that enclose
  // it. The left side merely has rounded corners, which are open to the outside and make no peak.
  const POINT_CHAIN& bays = c.right.notch;
  const PEAKS peaks = chain_peaks(bays);
  ASSERT_EQ(peaks.count, 1);
  EXPECT_EQ(bays.y[peaks[0]], 5);
  EXPECT_EQ(chain_peaks(c.left.notch).count, 0);
}

TEST(GlyphMeasures, RoundAndTurn) {
  EXPECT_EQ(percent_of(1, 3), 33);
  EXPECT_EQ(percent_of(5, 0), 0);
  // A half is rounded away from zero here: -1.5 becomes -2, where plain integer division would
  // give -1.
  EXPECT_EQ(div_round(-3, 2), -2);
  const struct {
    i32 x, y, degrees;
  } vectors[] = {{1, 1, 45}, {0, 5, 90}, {-3, 0, 180}, {-1, -1, -135}, {2, -1, -27}, {0, 0, 0}};
  for (const auto& [x, y, degrees] : vectors) EXPECT_EQ(int_atan_deg(x, y), degrees) << x << ' ' << y;
}

TEST(GlyphMeasures, StrokeCountsInTheirOrder) {
  const std::vector<i32> runs = {1, 1, 2, 2, 1, 1}, many = {1, 2, 1, 2, 1, 2}, none(5, 0);
  // The code has one octal digit for each stretch of equal counts, so one, two and one strokes
  // read as 0121. A stretch must be longer than the limit: those of two rows pass 1 but not 2.
  EXPECT_EQ(run_sequence_code(runs, 1), 0121);
  EXPECT_EQ(run_sequence_code(runs, 2), 0) << "nothing lasts that long";
  // Six stretches are more than a code can hold, which is reported as -1.
  EXPECT_EQ(run_sequence_code(many, 0), -1);
  // Rows without strokes are written as 7, since a leading 0 would vanish and look like the code
  // for nothing found.
  EXPECT_EQ(run_sequence_code(none, 0), 07);
}

TEST(GlyphShapes, ASlantedStemBecomesUpright) {
  GLYPH_PROFILES stem;
  stem.height = 40, stem.width = 20;
  // The stem is 4 pixels wide and moves one column for every three rows, from column 0 at the
  // bottom to column 13 at the top. Its lean is the arc tangent of 1/3, about 18 degrees.
  for (i32 row = 0; row < 40; ++row) stem.bits[row] = u64{0xf} << (GLYPH_SIDE - 4 - (39 - row) / 3);
  glyph_profiles_build(stem);
  const i32 lean = -chain_mean_angle(stem.left.fit, 0, stem.left.fit.segs());
  EXPECT_NEAR(lean, 18, 1);
  EXPECT_LE(glyph_shear(stem, lean).width, 6);
  // At 90 degrees the tangent has no finite value, so this is an error and not a wide picture.
  EXPECT_ANY_THROW(glyph_shear(stem, 90));
  // What would be too wide is halved.
  EXPECT_LT(glyph_shear(stem, -80).width, GLYPH_SIDE);
}

TEST(GlyphShapes, CutTurnedAndHalved) {
  GLYPH_PROFILES glyph = glyph_of({"......",  //
                                   "..#...",  //
                                   "..##..",  //
                                   "......"});
  const GLYPH_PROFILES turned = glyph_transpose(glyph);
  EXPECT_EQ(turned.height, 6);
  // has_ink takes the row first. Ink at row 1, column 2 moves to row 2, column 1, and ink at row
  // 2, column 3 to row 3, column 2.
  EXPECT_TRUE(turned.has_ink(2, 1) && turned.has_ink(3, 2) && !turned.has_ink(3, 1));
  ASSERT_TRUE(glyph_crop(glyph));
  // Cropping works in place and leaves 2 by 2 pixels. One halving then brings that down to a
  // single pixel, hence level 1.
  EXPECT_EQ(glyph.width * 10 + glyph.height, 22);
  ASSERT_TRUE(glyph_reduce_to_fit(glyph, 1, 1));
  EXPECT_TRUE(glyph.has_ink(0, 0) && glyph.level == 1);
  GLYPH_PROFILES blank = glyph_of({"...", "..."});
  EXPECT_FALSE(glyph_crop(blank));
}

TEST(GlyphShapes, WalksEndInCorners) {
  const GLYPH_PROFILES cup = glyph_of({"#......#",  //
                                       "#......#",  //
                                       "#......#",  //
                                       "########"});
  // The walk goes diagonally from row 0, column 2 to row 2, column 4, where the floor stops it,
  // and then slides right until the wall at column 7. Row and column are checked as one number,
  // 26.
  const GLYPH_PLACE corner = bitmap_diagonal_probe(cup, {0, 2}, WAY_UP::down, WAY_SIDE::right);
  EXPECT_EQ(corner.row * 10 + corner.column, 26);
  const GLYPH_PLACE top = bitmap_edge_trace(cup, {2, 3}, WAY_UP::up);
  EXPECT_EQ(top.row * 10 + top.column, 3);
}

// A broken bar of an "e": the gap is closed, the mouth stays open.
TEST(GlyphShapes, NarrowGapsAreClosed) {
  GLYPH_PROFILES glyph = glyph_of({"############",  //
                                   "############",  //
                                   "############",  //
                                   "############",  //
                                   "###.........",  //
                                   "############",  //
                                   "############",  //
                                   "############",  //
                                   "############",  //
                                   "############"});
  EXPECT_TRUE(glyph_close_gaps(glyph, GLYPH_SIDE_OF::right, false));
  EXPECT_TRUE(glyph.has_ink(4, 11));
  // The left edge has ink in every row, so there is no gap to close on that side.
  EXPECT_FALSE(glyph_close_gaps(glyph, GLYPH_SIDE_OF::left, true));
}

}  // namespace
}  // namespace zenk
