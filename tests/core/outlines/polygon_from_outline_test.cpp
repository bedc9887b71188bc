/*
 * Checks the ways from a traced outline to a polygon: vectors between chosen outline points, a
 * scaled copy, and a region with as few corners as the shape allows. Vectors are relative steps,
 * so they are added up from the outline's start and must lead back to it.
 */
#include "Core/ocrclass/outlines/polygon_from_outline.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "Core/ocrclass/records/vector_polygon.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

std::vector<std::string> block(std::size_t width, std::size_t height) {
  return std::vector<std::string>(height, std::string(width, '#'));
}

TEST(PolygonFromOutline, AStraightRunIsOneVectorHoweverLong) {
  const TRACED traced(bitmap_of(block(20, 10)));
  // The walk begins at the lower left corner, and -10 goes up because y grows downwards. The last
  // side comes in two pieces, 9 and 1, which together close the polygon.
  EXPECT_EQ(outline_polygon_approx(*traced.outlines.at(0), 5),
            (std::vector<I2COORD>{{20, 0}, {0, -10}, {-20, 0}, {0, 9}, {0, 1}}));
  // A length of 50 is more than either side has, and what remains is a single zero vector, the
  // same as for an empty outline.
  EXPECT_EQ(outline_polygon_approx(*traced.outlines.at(0), 50), std::vector<I2COORD>{{}});
  EXPECT_EQ(outline_polygon_approx(POLY_STEP(), 5), std::vector<I2COORD>{{}});
}

TEST(PolygonFromOutline, VerticesAreOutlinePointsInOrder) {
  const TRACED traced(draw_noise(400, 300, 20, 50, 7));
  for (const POLY_STEP* outline : traced.outlines) {
    std::vector<I2COORD> points;
    for_each_step(*outline, [&](i32 x, i32 y, int) { points.push_back({static_cast<i16>(x), static_cast<i16>(y)}); });
    for (const i32 length : {3, 16, 60}) {
      I2COORD vertex = outline->start;
      auto at = points.begin();
      for (const I2COORD v : outline_polygon_approx(*outline, length)) {
        // Searching on from the previous hit is what checks the order. `at` is not moved past the
        // hit, so a zero vector may find the same point again. The return to the start is checked
        // after the loop, since that point lies at the front.
        at = std::find(at, points.end(), vertex);
        ASSERT_NE(at, points.end());
        vertex += v;
      }
      EXPECT_EQ(vertex, outline->start);
    }
  }
}

TEST(PolygonFromOutline, AScaledOutlineKeepsItsShape) {
  const TRACED traced(draw_noise(60, 50, 4, 50, 9));
  for (const POLY_STEP* outline : traced.outlines) {
    POLY_VECT region;
    region_outline_build(region, *outline, 8);
    EXPECT_EQ(region.start, (I2COORD{static_cast<i16>(outline->start.x * 8), static_cast<i16>(outline->start.y * 8)}));
    EXPECT_EQ(region.area, outline->area * 64);
    EXPECT_EQ(region.measure, outline->count * 8);
    EXPECT_EQ(region.flags, outline->flags);
  }
}

TEST(PolygonFromOutline, BoxesGetFourCorners) {
  std::vector<std::string> frame = block(60, 40);
  // Two opposite corners lose a pixel and a hole of 50 by 30 is cut out, yet both outlines must
  // still come down to four corners.
  frame[0][0] = frame[39][59] = '.';
  for (std::size_t y = 5; y < 35; ++y) std::fill_n(frame[y].begin() + 5, 50, '.');
  const TRACED traced(bitmap_of(frame));
  for (const POLY_STEP* outline : traced.outlines) {
    POLY_VECT region;
    EXPECT_EQ(make_region_outline(region, *outline, 8, 2), 4);
    EXPECT_NEAR(region.area, outline->area, 100);
    EXPECT_EQ(poly_test_flag(region, POLY_INVERSE), region.area < 0);
  }

  std::vector<std::string> stairs = block(60, 40);
  // Without its upper right quarter the block is an L of six corners and 2400 - 600 = 1800 pixels.
  // These corners are real, so the area has to stay exact.
  for (std::size_t y = 0; y < 20; ++y) std::fill_n(stairs[y].begin() + 30, 30, '.');
  const TRACED other(bitmap_of(stairs));
  POLY_VECT region;
  EXPECT_GT(make_region_outline(region, *other.outlines.at(0), 2, 2), 4);
  EXPECT_EQ(region.area, other.outlines[0]->area);
}

}  // namespace
}  // namespace zenk
