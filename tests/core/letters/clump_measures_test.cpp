/*
 * Draws small bitmaps, turns them into clumps and compares lengths, areas, extents, gaps and shape
 * codes with numbers worked out by hand. Boxes take in their left and top edge but not the right
 * and bottom one, and y grows downwards. Some calls leave results on the clump, such as a gap or
 * its levels, so the order of calls counts in those tests.
 */
#include "Core/ocrclass/letters/clump_measures.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Core/ocrclass/letters/clump_shape.h"
#include "Core/ocrclass/outlines/polygon_from_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/vector_polygon.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

std::unique_ptr<JOINED_CLUMP> clump_of(const std::vector<std::string>& rows, I2COORD at = {}) {
  return clump_from_bitmap(bitmap_of(rows), at, nullptr);
}

// Rows of ink, each so many pixels wide and as many rows high, from a common left edge.
std::unique_ptr<JOINED_CLUMP> stacked(const std::vector<std::pair<i32, i32>>& bars, I2COORD at = {}) {
  // Shorter bars are filled up with blanks to the widest one, so that all rows of the bitmap have
  // the same length.
  std::vector<std::string> rows;
  i32 width = 0;
  for (const auto& bar : bars) width = std::max(width, bar.first);
  for (const auto& [ink, height] : bars)
    rows.insert(
        rows.end(), static_cast<std::size_t>(height),
        std::string(static_cast<std::size_t>(ink), '#') + std::string(static_cast<std::size_t>(width - ink), '.'));
  return clump_of(rows, at);
}

TEST(ClumpMeasures, SumsOverOutlinesAndHoles) {
  const auto clump = clump_of({"######..##",  //
                               "#....#..##",  //
                               "#.##.#....",  //
                               "#....#....",  //
                               "######...."},
                              {10, 20});
  // The ring is 6 by 5 with a hole of 4 by 3, and the speck inside is 2 by 1: perimeters 22, 14
  // and 6, then 8 for the square on the right. The hole counts towards the length but is taken off
  // the area: 30 - 12 = 18.
  EXPECT_EQ(clump_length(*clump), 22 + 14 + 6 + 8);
  EXPECT_EQ(clump_area(*clump), 18 + 2 + 4);
  EXPECT_EQ(clump_hole_count(*clump), 1);
  // The edges of the box, 10 and 20, count once each; the centres 13 and 19 are weighted with the
  // perimeters 22 and 8. Hole and speck don't enter, so the mean is 468 / 32 = 14.625.
  EXPECT_NEAR(clump_mean_x(*clump), (10 + 20 + 22 * 13 + 8 * 19) / 32.0, 1e-9);

  const auto square = stacked({{30, 30}});
  EXPECT_EQ(clump_shape_factor(*square), 1);
  EXPECT_EQ(outline_compactness(*square->outlines[0]), 1);
  EXPECT_NEAR(clump_thickness(*stacked({{4, 100}})), 4, 0.2);
  // A clump without outlines has no shape, which shows as NaN and not as a number.
  EXPECT_TRUE(std::isnan(clump_shape_factor(CLUMP{})));
}

TEST(ClumpMeasures, ExtentsInsideAStripe) {
  const auto clump = clump_of({"#####....",  //
                               "....#....",  //
                               "....#..##",  //
                               "....#..##"});
  I2BOX box;
  // The top stroke goes on to x = 5, but the box ends with the stripe at 3.
  clump_box_in_xrange(*clump, 0, 3, box);
  EXPECT_EQ(box, I2BOX(0, 0, 3, 1));
  box = {};
  clump_box_in_xrange(*clump, 6, 9, box);
  EXPECT_EQ(box, I2BOX(7, 2, 9, 4));
  box = {};
  // The large outline starts at 0, outside the stripe, and is left out as a whole although its
  // upright at x = 4 lies inside.
  clump_y_extent_in_xrange(*clump, 4, 9, box);
  EXPECT_EQ(box, I2BOX(7, 2, 9, 4));
  box = {};
  // In these rows the large outline has ink at x = 4 alone, yet the result starts at 0: its full
  // width counts once it meets the band.
  clump_x_extent_in_yband(*clump, 1, 3, box);
  EXPECT_EQ(box, I2BOX(0, 1, 9, 3));
  box = {};
  clump_x_extent_in_yband(*clump, 5, 9, box);
  EXPECT_TRUE(box.is_empty());
}

TEST(ClumpMeasures, GapsFollowTheSlant) {
  // Two strokes that lean one to the right for two up, three pixels apart on every row.
  const std::vector<std::string> stroke{"...#", "...#", "..#.", "..#.", ".#..", ".#..", "#...", "#..."};
  const auto a = clump_of(stroke), b = clump_of(stroke, {4, 0}), far = clump_of(stroke, {50, 0});
  DLIST<CLUMP> list;
  for (JOINED_CLUMP* clump : {a.get(), b.get(), far.get()}) list.append_at_end(clump);
  // Upright, the gap runs from the right edge of one box to the left edge of the other: 50 - 4 =
  // 46.
  EXPECT_EQ(clump_gap(*a, *far, {0, -1}), 46);
  EXPECT_EQ(clump_gap(*a, *far, {1, -2}), 43);
  EXPECT_EQ(clump_gap(*a, *b, {1, -2}), 2);
  // The boxes touch, so a fresh upright measure would not give 2. The slanted call has to come
  // first, and `b` has to follow `a` in the list.
  EXPECT_EQ(clump_gap(*a, *b, {0, -1}), 2) << "kept for the next clump";
  EXPECT_EQ(clump_gap(*a, *a, {0, -1}), 0);

  const NEAREST_POINTS nearest = clump_min_distance(*a, *far);
  // The right edge of `a` is at x = 4 down to y = 2, and the left edge of `far` at x = 50 from y =
  // 6: 46 across and 4 down.
  EXPECT_EQ(nearest.distance2, 46 * 46 + 4 * 4);
  EXPECT_EQ(nearest.a, (I2COORD{4, 2}));
  EXPECT_EQ(clump_min_distance(*a, *a).distance2, 0);
  EXPECT_EQ(clump_min_distance(*a, CLUMP{}).distance2, 2147483647);
}

TEST(ClumpMeasures, TheHeavyEndOfAQuotationMark) {
  // 16 against 10 is enough for a heavy end, 14 against 10 is not. -1 stands for the lower end, 1
  // for the upper.
  EXPECT_EQ(clump_quote_wider_part(*stacked({{10, 9}, {16, 9}})), -1);
  EXPECT_EQ(clump_quote_wider_part(*stacked({{10, 9}, {14, 9}})), 0);
  EXPECT_EQ(clump_quote_wider_part(*stacked({{14, 9}, {10, 9}})), 0);
  EXPECT_EQ(clump_quote_wider_part(*stacked({{16, 9}, {10, 9}})), 1);
}

TEST(ClumpMeasures, ClumpsMoveIntoTheOutlineAroundThem) {
  // An L of ink, 100 pixels high and wide, with strokes of 30; as a chain and as a polygon.
  const auto letter = stacked({{30, 70}, {100, 30}}, {50, 50});
  POLY_VECT polygon;
  region_outline_build(polygon, *letter->outlines[0], 1);
  const std::vector<std::string> dot(6, std::string(6, '#'));
  // In turn: in the upright stroke, in the empty corner of the L, in its foot, left of it, and in
  // the foot again. The second lies in the box of the L but not in its ink, so a test of boxes
  // alone would take it.
  const I2COORD places[] = {{60, 60}, {100, 60}, {130, 130}, {20, 60}, {60, 140}};
  for (const POLY_BASE* container : {static_cast<POLY_BASE*>(letter->outlines[0]), static_cast<POLY_BASE*>(&polygon)}) {
    std::vector<std::unique_ptr<JOINED_CLUMP>> clumps;
    // The call moves clumps from one list to the other, so each container starts with new ones.
    // The lists only link them; `clumps` owns them.
    DLIST<CLUMP> list, inside;
    for (const I2COORD place : places) {
      clumps.push_back(clump_of(dot, place));
      list.append_at_end(clumps.back().get());
    }
    clumps[4]->box.y1 = 167;  // sticks out too far
    outline_nest_in_box(*container, list, inside);
    EXPECT_EQ(list.size(), 3);
    ASSERT_EQ(inside.size(), 2);
    EXPECT_EQ(inside.front(), clumps[0].get());
    EXPECT_EQ(inside.back(), clumps[2].get());
  }
}

TEST(ClumpShape, CodesAndLevels) {
  const struct {
    const char* what;
    std::vector<std::pair<i32, i32>> bars;
    char16_t code;
    i16 x_line, baseline;
  } cases[] = {
      {"a speck", {{11, 11}}, '.', NOT_SET, NOT_SET},
      {"a dash", {{30, 11}}, '~', NOT_SET, NOT_SET},
      {"higher than any letter", {{10, 300}}, '~', NOT_SET, NOT_SET},
      {"a large dot", {{18, 20}}, '.', NOT_SET, NOT_SET},
      {"a bar", {{10, 60}}, 'X', NOT_SET, NOT_SET},
      {"thin for its height", {{12, 10}, {3, 50}}, '~', NOT_SET, 160},
      {"square", {{40, 40}}, '~', NOT_SET, 140},
      {"hardly wider than high, dense top", {{40, 10}, {10, 24}}, '~', NOT_SET, 134},
      {"hardly wider than high, with a descender", {{20, 12}, {40, 10}, {5, 12}}, 'q', 121, 121},
      {"wide, with a descender", {{60, 25}, {10, 10}}, 'q', 124, 124},
      {"wide and plain", {{60, 10}, {30, 30}}, '~', NOT_SET, NOT_SET},
      {"a word over an underline", {{50, 20}, {5, 10}, {80, 5}}, 'q', 119, 119},
      {"a block over an underline", {{50, 20}, {30, 10}, {80, 5}}, 'X', NOT_SET, NOT_SET},
  };
  for (const auto& c : cases) {
    // The top is at 100, so levels are 100 plus heights. For 'q' the baseline is the last row of
    // the wide part, 100 + 12 + 10 - 1 = 121; for '~' it is the lower edge, 100 + 40 = 140.
    const auto clump = stacked(c.bars, {7, 100});
    EXPECT_EQ(clump_shape_code(*clump), c.code) << c.what;
    EXPECT_EQ(clump->x_line, c.x_line) << c.what;
    EXPECT_EQ(clump->baseline, c.baseline) << c.what;
  }
}

}  // namespace
}  // namespace zenk
