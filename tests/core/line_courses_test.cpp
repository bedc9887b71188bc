#include "Core/ocrclass/rule_edges/line_courses.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

namespace zenk {
namespace {

// A rule that leans, 400 places long, whose edges pixels can only follow in steps. Letters stand on the upper edge,
// with feet a pixel high.
struct LEANING_RULE {
  static constexpr i32 LENGTH = 400, BIN = 25, FOOT = 8;
  f64 slope, thickness, first;  // row of the upper edge at its start
  EDGE_COURSE courses[2];       // upper, lower
  std::vector<SEEN_EDGE> edges;

  i32 row(int k, i32 place) const {
    return static_cast<i32>(std::lround(first + k * thickness + slope * (place + 0.5)));
  }
  static bool is_stroke(i32 place) { return place % 20 < 3; }
  static bool is_foot(i32 place) {
    return place % 20 >= 20 - FOOT / 2 || (!is_stroke(place) && place % 20 < 3 + FOOT / 2);
  }

  explicit LEANING_RULE(f64 s, f64 t, f64 f = 10.3) : slope(s), thickness(t), first(f) {
    for (const int k : {0, 1}) {
      courses[k] = {EAST, 0, BIN, k ? 1 : -1, std::vector<f32>(LENGTH / BIN + 1)};
      edges.push_back({courses[k], {}});
      for (i32 i = 0; i < LENGTH; ++i) {
        if (k == 0 && is_stroke(i)) continue;
        const bool foot = k == 0 && is_foot(i);
        edges[k].stretches.push_back({i, 1, row(k, i) - foot, foot, k == 1 && is_stroke(i)});
      }
    }
  }
  // Places where an edge is taken for another row than it has.
  i32 wrong_places() const {
    i32 wrong = 0;
    for (const int k : {0, 1})
      for (i32 i = 0; i < LENGTH; ++i) wrong += std::lround(courses[k].row_at(static_cast<f32>(i) + 0.5f)) != row(k, i);
    return wrong;
  }
};

TEST(LineCourses, RunBelowTheFeetOfLetters) {
  for (const f64 slope : {0.0, 0.009, 0.0175, -0.035})
    for (const f64 thickness : {1.04, 2.1, 4.2}) {
      LEANING_RULE rule(slope, thickness);
      LINE_HABITS habits;
      fit_line_courses(rule.edges[0], rule.edges[1], habits);
      EXPECT_LE(rule.wrong_places(), LEANING_RULE::LENGTH / 12) << "slope " << slope << ", thickness " << thickness;
    }
}

TEST(LineCourses, StepWhereTheEdgeDoes) {
  EDGE_COURSE course{EAST, 100, 50, -1, {10, 11, 12}};  // 11 in the middle of the second bin, at 175
  std::vector<u8> codes;
  course.append_steps({140, 10}, {200, 12}, codes);
  std::string way;
  for (const u8 code : codes) way += static_cast<char>('0' + code);
  EXPECT_EQ(way, std::string(10, '0') + '3' + std::string(50, '0') + '3');

  // A letter's foot may end higher than the rule, but never lifts it.
  codes.clear();
  course.append_steps({160, 11}, {170, 11}, codes);
  EXPECT_EQ(codes, std::vector<u8>(10, 0));
}

}  // namespace
}  // namespace zenk
