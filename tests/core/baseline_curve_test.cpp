// Baselines, and the levels that clumps take from them.
#include "Core/ocrclass/records/baseline_curve.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/text_line.h"

namespace zenk {
namespace {

// The y at x, with the parameter found by halving: x grows along a segment.
f64 plain_y_at(const CURVE_SEGMENT& segment, f64 x) {
  // Sixty halvings narrow the parameter beyond what an f64 can tell apart, so the number of rounds
  // sets no limit on the precision.
  f64 lo = 0, hi = 1, y = 0;
  for (int i = 0; i < 60; ++i) {
    const f64 t = (lo + hi) / 2;
    std::array<std::pair<f64, f64>, 4> p;
    for (std::size_t k = 0; k < 4; ++k) p[k] = {segment.p[k].x, segment.p[k].y};
    // Each round blends neighbouring points and leaves one fewer; after `degree` rounds p[0] is
    // the point of the curve at t. Working upwards in place is right, as p[k + 1] is still the old
    // one when p[k] is made.
    for (std::size_t left = segment.degree; left > 0; --left)
      for (std::size_t k = 0; k < left; ++k)
        p[k] = {p[k].first + (p[k + 1].first - p[k].first) * t, p[k].second + (p[k + 1].second - p[k].second) * t};
    (p[0].first < x ? lo : hi) = t;
    y = p[0].second;
  }
  return y;
}

TEST(BaselineCurve, AgreesWithPlainBezierCurves) {
  std::mt19937 random(2);
  const auto below = [&](i32 limit) { return static_cast<f32>(random() % static_cast<u32>(limit)); };
  for (int round = 0; round < 300; ++round) {
    // Up to 8 segments, each beginning where the last one ended. x grows at every point, so one x
    // belongs to one place on the curve, which the halving needs.
    BASE_CURVE curve;
    curve.count = 1 + static_cast<i32>(random() % 8);
    F4COORD at{below(500), 1000 + below(200)};
    for (i32 i = 0; i < curve.count; ++i) {
      CURVE_SEGMENT& segment = curve.segments[i];
      // Quadratic segments are evaluated at the share of x: their inner point lies half way.
      segment.degree = 1 + random() % 3;
      const f32 step = 20 + below(200);
      segment.p[0] = at;
      for (u32 k = 1; k <= segment.degree; ++k) {
        at.x += segment.degree == 3 ? step * (0.5f + below(100) / 100) : step;
        at.y += below(21) - 10;
        segment.p[k] = at;
      }
    }
    const f32 start = curve.segments[0].p[0].x;
    for (int i = 0; i < 50; ++i) {
      const f64 x = start + 1 + (at.x - start - 2) * i / 50;
      // Finds the last segment that begins at or before x.
      i32 k = 0;
      while (k + 1 < curve.count && x >= curve.segments[static_cast<std::size_t>(k) + 1].p[0].x) ++k;
      // A pixel off in x is at most one in y, for these slopes.
      const CURVE_SEGMENT& segment = curve.segments[k];
      EXPECT_NEAR(base_curve_y_at(curve, x), plain_y_at(segment, x), segment.degree == 3 ? 1 : 0.001);
    }
  }
}

TEST(BaselineCurve, RunsOnStraightAtBothEnds) {
  BASE_CURVE curve;
  EXPECT_EQ(base_curve_y_at(curve, 7), 0);
  // 10 wide, rising by 2 from 5: a slope of 0.2, which goes on to 3 at x = -10 and 9 at x = 20.
  base_curve_set_single(curve, 10, 2, 5);
  for (const auto& [x, y] : {std::pair{-10.0, 3.0}, {0, 5}, {5, 6}, {10, 7}, {20, 9}})
    EXPECT_DOUBLE_EQ(base_curve_y_at(curve, x), y);
  // No slope can be taken from a width of 0: the left side keeps the first level, the right side
  // has the last.
  base_curve_set_single(curve, 0, 2, 5);  // without width
  EXPECT_EQ(base_curve_y_at(curve, -1), 5);
  EXPECT_EQ(base_curve_y_at(curve, 1), 7);
}

TEST(BaselineCurve, ClumpsFollowTheirLine) {
  CLUMP clump;
  clump.box = {50, 80, 60, 100};
  EXPECT_TRUE(clump_set_ranges(clump, 100, 85, 75, 106));
  // The same levels again are no change, so false comes back and the slant is kept.
  clump.slant = 4;
  EXPECT_FALSE(clump_set_ranges(clump, 100, 85, 75, 106));
  EXPECT_EQ(clump.slant, 4);

  LINE_REC line;
  // 100.4 rounds to the baseline that the clump already has.
  base_curve_set_single(line.base_curve, 100, 0, 100.4);
  EXPECT_FALSE(clump_adjust_baseline(clump, line));
  // Between x = 50 and 60 this line runs from 100.6 to 101.6. The baseline moves by one, the other
  // three levels move with it, and the slant has to be made anew.
  base_curve_set_single(line.base_curve, 100, 10, 95.6);
  EXPECT_TRUE(clump_adjust_baseline(clump, line));
  EXPECT_EQ(clump.baseline, 101);
  EXPECT_EQ(clump.descender_line, 107);
  EXPECT_EQ(clump.x_line, 86);
  EXPECT_EQ(clump.cap_line, 76);
  EXPECT_EQ(clump.slant, SLANT_NOT_MADE);
}

}  // namespace
}  // namespace zenk
