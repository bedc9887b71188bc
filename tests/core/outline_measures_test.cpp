/*
 * Compares measures taken along an outline's steps with slow counts over pixels and points. The
 * fixture traces one page of noise, and its tests recompute areas, step counts, centres, widths,
 * segment scores and extents for the outlines found there. Small drawn shapes with known results
 * cover flat tops, corners and extremes, and a last test covers an outline that has no steps at
 * all.
 */
#include "Core/ocrclass/records/outline_measures.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// Each test gets a fixture of its own, so the random numbers start from the same seed whatever ran
// before. The bitmap must be declared before the outlines, because members are initialised in that
// order and the outlines are traced from it.
class OutlineMeasures : public testing::Test {
 protected:
  static constexpr i32 WIDTH = 120, HEIGHT = 90;
  const PIXELS noise_ = draw_noise(WIDTH, HEIGHT, 6, 50, 11);
  const TRACED traced_{noise_};
  std::mt19937 random_{5};

  // Points may lie up to 9 pixels beyond the right and lower border, so that boxes and segments
  // also reach outside the page.
  I2COORD random_point() {
    return {static_cast<i16>(random_() % (WIDTH + 10)), static_cast<i16>(random_() % (HEIGHT + 10))};
  }
  // The pixel belongs to the outline's interior, whatever lies inside.
  static bool covers(const POLY_STEP& outline, i32 x, i32 y) {
    // A pixel inside a hole's outline counts as negative area, so the test is for anything but 0.
    return outline_area_in_box(outline, {x, y, x + 1, y + 1}) != 0;
  }
  static std::vector<I2COORD> points(const POLY_STEP& outline) {
    std::vector<I2COORD> all;
    for_each_step(outline, [&](i32 x, i32 y, int) { all.push_back({static_cast<i16>(x), static_cast<i16>(y)}); });
    return all;
  }
};

TEST_F(OutlineMeasures, AreasInABoxAddUpToItsInk) {
  for (int i = 0; i < 300; ++i) {
    const I2BOX box(random_point(), random_point());
    i32 ink = 0, area = 0;
    for (i32 y = box.y0; y < box.y1; ++y)
      for (i32 x = box.x0; x < box.x1; ++x) ink += is_ink(noise_, x, y);
    // Holes add negative areas, which take away what the outlines around them counted too much, so
    // the plain sum is the ink.
    for (const POLY_STEP* outline : traced_.outlines) area += outline_area_in_box(*outline, box);
    EXPECT_EQ(area, ink);
  }
  for (const POLY_STEP* outline : traced_.outlines)
    EXPECT_EQ(outline_area_in_box(*outline, outline->box), outline->area);
}

TEST_F(OutlineMeasures, StepsInABoxHaveBothEndsThere) {
  for (int i = 0; i < 100; ++i) {
    const I2BOX box(random_point(), random_point());
    for (const POLY_STEP* outline : traced_.outlines) {
      i32 steps = 0;
      const std::vector<I2COORD> all = points(*outline);
      // The list names each point once, so the last step leads from its last point back to the
      // first.
      for (std::size_t k = 0; k < all.size(); ++k)
        steps += box.contains(all[k]) && box.contains(all[(k + 1) % all.size()]);
      // An outline whose box does not overlap the given one must yield 0, whatever the count over
      // single points says.
      EXPECT_EQ(outline_points_in_box(*outline, box), outline->box.overlaps(box) ? steps : 0);
    }
  }
}

TEST_F(OutlineMeasures, CentresAndWidthsAreThoseOfTheInterior) {
  for (const POLY_STEP* outline : traced_.outlines) {
    const I2BOX& box = outline->box;
    f64 x_sum = 0, y_sum = 0;
    std::vector<i32> widths(static_cast<std::size_t>(box.height()));
    for (i32 y = box.y0; y < box.y1; ++y)
      for (i32 x = box.x0; x < box.x1; ++x)
        if (covers(*outline, x, y)) x_sum += x + 0.5, y_sum += y + 0.5, ++widths[y - box.y0];
    const F4COORD centre = outline_moments(*outline, false);
    EXPECT_NEAR(centre.x, x_sum / std::abs(outline->area), 1e-4);
    EXPECT_NEAR(centre.y, y_sum / std::abs(outline->area), 1e-4);
    // These are the lines at one and two thirds of the height, rounded. For rows 10 to 20 they are
    // 13 and 17, and the rows compared are the one just above the first, 12, and the one just
    // below the second, 17.
    const i32 upper = (box.y1 + 2 * box.y0 + 1) / 3, lower = (2 * box.y1 + box.y0 + 1) / 3;
    // With a height of 1 the upper line falls on the top of the box, and the row above it would
    // have index -1.
    if (box.height() < 3) continue;
    EXPECT_EQ(outline_row_run_width(*outline, box, 1, 2), widths[upper - 1 - box.y0]);
    EXPECT_EQ(outline_row_run_width(*outline, box, 2, 1), widths[lower - box.y0]);
  }
}

TEST_F(OutlineMeasures, ASegmentScoresItsLengthInside) {
  constexpr int SAMPLES = 4000;
  // Areas are compared with their sign, so a hole is not picked while there is ink.
  const POLY_STEP& largest = **std::max_element(traced_.outlines.begin(), traced_.outlines.end(),
                                                [](auto* a, auto* b) { return a->area < b->area; });
  for (int i = 0; i < 60; ++i) {
    const I2COORD p1 = random_point();
    const I2COORD p2{static_cast<i16>(random_() % WIDTH), static_cast<i16>(random_() % HEIGHT)};
    // A level or upright segment runs along the border between pixels, where the samples would
    // take the pixel on one side only.
    if (p1.x == p2.x || p1.y == p2.y) continue;
    const f64 length = std::hypot(p2.x - p1.x, p2.y - p1.y);
    int inside = 0;
    for (int k = 0; k < SAMPLES; ++k) {
      const f64 at = (k + 0.5) / SAMPLES;
      inside +=
          covers(largest, static_cast<i32>(p1.x + at * (p2.x - p1.x)), static_cast<i32>(p1.y + at * (p2.y - p1.y)));
    }
    const f32 score = outline_segment_score(largest, p1, p2);
    // The score is the length inside with a minus sign: of a segment 50 long with 1000 of the 4000
    // samples inside, it is about -12.5. Swapping the ends must not change it.
    EXPECT_NEAR(score, -length * inside / SAMPLES, 0.3);
    EXPECT_NEAR(outline_segment_score(largest, p2, p1), score, 1e-3);
  }
}

TEST_F(OutlineMeasures, ExtentsReachTheOutermostPoints) {
  for (const I2COORD direction : {I2COORD{0, 1}, {1, -4}, {-3, 2}, {1, 0}}) {
    // For direction (0, 1) this is the point's x, for (1, 0) its negated y.
    const auto cross_value = [&](I2COORD p) { return p.x * direction.y - p.y * direction.x; };
    for (const POLY_STEP* outline : traced_.outlines) {
      EXTENT all, rows;
      // In a box less than 3 high there is no row between these limits. The expected extent then
      // stays as it was constructed, and the measured one must equal that.
      const i32 top = outline->box.y0 + 1, bottom = outline->box.y1 - 2;
      for (const I2COORD p : points(*outline)) {
        all = {std::min(all.lo, cross_value(p)), std::max(all.hi, cross_value(p))};
        if (top <= p.y && p.y <= bottom) rows = {std::min(rows.lo, cross_value(p)), std::max(rows.hi, cross_value(p))};
      }
      const EXTENT measured = outline_project_extent(*outline, direction);
      EXPECT_EQ(measured.lo, all.lo);
      EXPECT_EQ(measured.hi, all.hi);
      const EXTENT of_rows = outline_project_extent_rows(*outline, direction, top, bottom);
      EXPECT_EQ(of_rows.lo, rows.lo);
      EXPECT_EQ(of_rows.hi, rows.hi);
    }
  }
}

TEST(OutlineShapes, FlatTopsAndBottomsSurvivePixelsThatStickOut) {
  const struct {
    std::vector<std::string> rows;
    i32 top, bottom;
  } cases[] = {
      {{"...#........",  //
        "...#........",  //
        "###########.",  //
        "##.......###",  //
        "##.......###",  //
        "############",  //
        ".###########",  //
        "........#..."},
       2,
       7},
      {{".......#.......",  //
        "......###......",  //
        ".....#####.....",  //
        "....#######....",  //
        "...#########...",  //
        "..###########..",  //
        ".#############.",  //
        "###############"},
       0,
       8},
  };
  for (const auto& c : cases) {
    // Tops and bottoms are borders between rows: in the first shape the pixel sticking out below
    // is in row 7, so the flat bottom is 7, under row 6. The triangle's tip is no such pixel, and
    // its top stays 0.
    const TRACED traced(bitmap_of(c.rows));
    EXPECT_EQ(outline_robust_top(*traced.outlines.at(0)), c.top);
    EXPECT_EQ(outline_robust_bottom(*traced.outlines.at(0)), c.bottom);
  }
}

TEST(OutlineShapes, CornersAndExtremes) {
  // The right-hand stem meets the arch only in the point (6, 3), yet one outline goes around both,
  // as the right corner at (8, 3) shows.
  const TRACED traced(bitmap_of({"####....",  //
                                 "..##....",  //
                                 "..####..",  //
                                 "..##..##",  //
                                 "..##..##",  //
                                 ".####..."}));
  const POLY_STEP& letter = *traced.outlines.at(0);
  const UPPER_CORNERS corners = outline_upper_corners(letter);
  EXPECT_EQ(corners.left, (I2COORD{0, 0}));
  EXPECT_EQ(corners.right, (I2COORD{8, 3}));
  ROW_EXTREMES extremes{{4, 3}, {4, 3}, {4, 3}, {4, 3}};
  // All four extremes start at (4, 3) and are moved outwards. Of points equally far out, the one
  // farther from row 3 is expected: (0, 0) rather than (0, 1), and (1, 6) rather than (1, 5).
  outline_extremes_about_row(letter, 3, extremes, true);
  EXPECT_EQ(extremes.right_above, (I2COORD{8, 3}));
  EXPECT_EQ(extremes.left_above, (I2COORD{0, 0}));
  EXPECT_EQ(extremes.right_below, (I2COORD{8, 5}));
  EXPECT_EQ(extremes.left_below, (I2COORD{1, 6}));
}

// A file may hold an outline without steps.
TEST(OutlineShapes, AnOutlineWithoutSteps) {
  POLY_STEP outline;
  outline.start = {7, 9};
  outline.box = {4, 2, 10, 20};
  EXPECT_EQ(outline_mean_x(outline), 7);
  // Row 11 is the middle of the box, 2 to 20, and not the start's 9. The extent below reaches only
  // the start's x, 7, although the box goes on to 10.
  EXPECT_EQ(outline_moments(outline, true), (F4COORD{7, 11}));
  EXPECT_EQ(outline_robust_top(outline), 2);
  EXPECT_EQ(outline_segment_score(outline, {0, 0}, {9, 9}), 0);
  EXPECT_EQ(outline_project_extent(outline, {0, 1}).hi, 7);
}

}  // namespace
}  // namespace zenk
