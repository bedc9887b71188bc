/*
 * Checks how polygons become lists of rectangles, and how such lists are cut by frames and tidied.
 * Random polygons are compared pixel by pixel with a plain count, and small fixed cases pin down
 * the exact lists. Rectangles hold their left and top edges but not their right and bottom ones.
 * In a list, the top CONTINUES stands for the bottom of the rectangle before it, so lists with
 * such marks pass through without_marks() before pixels are counted.
 */
#include "Engine/pcon/rectangles/rectangle_sets.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "Engine/pcon/rectangles/polygon_rectangles.h"
#include "tests/core/drawn_polygons.h"

namespace zenk {

// GoogleTest prints values through PrintTo where it finds one, so a failed comparison shows the
// four edges.
void PrintTo(const tagRECT& r, std::ostream* out) {
  *out << "{" << r.left << ", " << r.top << ", " << r.right << ", " << r.bottom << "}";
}

namespace {

using RECTS = std::vector<tagRECT>;
constexpr i32 SIDE = POLYGON_DICE::SIDE;

// Returns a count and not just a yes, so that overlapping rectangles show up as 2.
i32 covering(const RECTS& rects, i32 x, i32 y) {
  return static_cast<i32>(std::ranges::count_if(
      rects, [&](const tagRECT& r) { return r.left <= x && x < r.right && r.top <= y && y < r.bottom; }));
}

// Works from front to back, as each mark needs the bottom of its predecessor: {0, 0, 50, 20}
// followed by {0, CONTINUES, 50, 40} gives the second a top of 20.
RECTS without_marks(RECTS rects) {
  for (std::size_t i = 1; i < rects.size(); ++i)
    if (rects[i].top == CONTINUES) rects[i].top = rects[i - 1].bottom;
  return rects;
}

TEST(PolygonRectangles, CoverEachPixelOnce) {
  POLYGON_DICE dice(1);
  for (int round = 0; round < 1000; ++round) {
    POLY_REGN polygon, turned;
    dice.polygon(polygon);
    const RECTS rects = polygon_rectangles(polygon);
    COVERED covered(polygon);
    for (i32 y = 0; y < SIDE; ++y)
      for (i32 x = 0; x < SIDE; ++x) ASSERT_EQ(covering(rects, x, y), covered(x, y));
    for (const tagRECT& a : rects)
      for (const tagRECT& b : rects)
        ASSERT_FALSE(a.bottom == b.top && a.left == b.left && a.right == b.right) << "should be one";

    // The same steps taken backwards, each reversed, lead around the same outline from the same
    // start. The direction must not change the rectangles.
    std::vector<I2COORD> vectors(polygon.points.rbegin(), polygon.points.rend());
    for (I2COORD& v : vectors) v = -v;
    vect_set_points(turned, polygon.start, vectors);
    ASSERT_EQ(polygon_rectangles(turned), rects) << "the other way around";
  }
}

TEST(PolygonRectangles, Shapes) {
  POLY_VECT polygon;
  tagRECT* rects = nullptr;
  // The outline slants from (30, 20) to (20, 0). Its outer end is at 30, so the whole shape
  // becomes one rectangle 30 wide.
  vect_set_points(polygon, {0, 0}, {{0, 40}, {30, 0}, {0, -20}, {-10, -20}, {-20, 0}});
  ASSERT_EQ(Poly2Shape(polygon, rects), 1);
  EXPECT_EQ(rects[0], (tagRECT{0, 0, 30, 40})) << "slanted edges count with their outer end";
  free_shape_rects(rects);
  vect_setup(polygon, {0, 0}, {3, 4, 5, 6}, 0, 0, 4);
  ASSERT_EQ(Poly2Shape(polygon, rects), 1);
  EXPECT_EQ(rects[0], (tagRECT{3, 4, 5, 6}));
  free_shape_rects(rects);
  // A box without height gives no rectangle.
  vect_setup(polygon, {0, 0}, {0, 0, 9, 0}, 0, 0, 6);
  EXPECT_EQ(Poly2Shape(polygon, rects), 0);
  free_shape_rects(rects);
}

TEST(RectangleSets, SubtractionLeavesWhatNoGrownFrameCovers) {
  POLYGON_DICE dice(2);
  int cuts = 0;
  for (int round = 0; round < 2000; ++round) {
    POLY_REGN polygon;
    dice.polygon(polygon);
    const RECTS a = polygon_rectangles(polygon);
    const tagRECT frame = to_rect(dice.box());
    const i32 grow_x = dice.below(3), grow_y = dice.below(3);
    const auto left = rect_list_subtract(a, {&frame, 1}, grow_x, grow_y);
    // No value means that the frame, before it is grown, hits nothing; an empty list means that
    // nothing is left.
    ASSERT_EQ(left.has_value(), rect_hits_any(frame, a));
    if (!left) continue;
    ++cuts;
    const RECTS rects = without_marks(*left);
    for (i32 y = 0; y < SIDE; ++y)
      for (i32 x = 0; x < SIDE; ++x) {
        const bool in_frame = frame.left - grow_x <= x && x < frame.right + grow_x && frame.top - grow_y <= y &&
                              y < frame.bottom + grow_y;
        const auto whole = std::ranges::find_if(a, [&](const tagRECT& r) { return covering({r}, x, y); });
        // Only rectangles hit by the frame itself are cut. One that merely lies within the grown
        // margin stays whole.
        const bool is_cut = whole != a.end() && rect_hits_any(frame, {&*whole, 1});
        ASSERT_EQ(covering(rects, x, y), whole != a.end() && !(in_frame && is_cut));
      }
  }
  EXPECT_GT(cuts, 500);
}

TEST(RectangleSets, ALineThroughAZoneLeavesAChain) {
  const RECTS zone{{0, 0, 100, 100}};
  const RECTS line{{40, 30, 60, 32}};
  // The line grows to {38, 27, 62, 35}. What is above, left of and below it forms a chain; the
  // piece on the right does not follow the bottom at 100 and so has its own top, 27.
  EXPECT_EQ(rect_list_subtract(zone, line, 2, 3),
            (RECTS{{0, 0, 100, 27}, {0, CONTINUES, 38, 35}, {0, CONTINUES, 100, 100}, {62, 27, 100, 35}}));
  EXPECT_EQ(rect_list_subtract(zone, zone, 1, 1), RECTS{});
  EXPECT_EQ(rect_list_subtract(zone, RECTS{{100, 0, 120, 9}}, 5, 5), std::nullopt) << "only a frame that touches cuts";
}

TEST(RectangleSets, TidyingTrimsFlatRectangles) {
  const RECT_LIMITS limits{.least_width = 5, .least_height = 6, .width_ratio = 10, .height_ratio = 10};
  const struct {
    const char* what;
    RECTS given, left;
  } cases[] = {
      {"nothing", {}, {}},
      {"a stack", {{0, 0, 50, 20}, {0, CONTINUES, 50, 40}, {60, 0, 90, 9}}, {{0, 0, 50, 40}, {60, 0, 90, 9}}},
      {"narrow", {{0, 0, 4, 90}, {10, 0, 20, 90}}, {{10, 0, 20, 90}}},
      {"flat and alone", {{0, 0, 50, 5}}, {}},
      {"flat between two",
       {{10, 0, 40, 20}, {0, 20, 100, 23}, {30, 23, 60, 50}, {80, 23, 90, 50}},
       {{10, 0, 40, 20}, {10, CONTINUES, 60, 23}, {30, CONTINUES, 60, 50}, {80, 20, 90, 50}}},
  };
  for (const auto& c : cases) EXPECT_EQ(rect_list_tidy(c.given, limits), c.left) << c.what;
  EXPECT_EQ(rect_list_tidy(RECTS{{0, 0, 9, 9}}, {.width_ratio = 0, .height_ratio = 0}), (RECTS{{0, 0, 9, 9}}));
}

}  // namespace
}  // namespace zenk
