/*
 * Tests point, area, span and box queries on polygons, mostly by drawing random ones and comparing
 * each answer with a plain count of pixels. POLYGON_DICE supplies polygons, points and boxes from
 * a fixed seed, and COVERED tells whether a polygon covers a given pixel. Slanted edges don't
 * follow pixels, so those are compared with the one-point query or with figures worked out by
 * hand. Points name the corners between pixels, so pixel (x, y) spans x to x + 1 and y to y + 1.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "Core/ocrclass/regions/polygon_boxes.h"
#include "tests/core/drawn_polygons.h"

namespace zenk {
namespace {

using VECTORS = std::vector<I2COORD>;
constexpr i32 SIDE = POLYGON_DICE::SIDE;

TEST(PolygonPoints, CornersAmongPixels) {
  POLYGON_DICE dice(1);
  for (int round = 0; round < 200; ++round) {
    POLY_REGN polygon;
    dice.polygon(polygon);
    COVERED covered(polygon);
    std::vector<NEST_PROBE> probes;
    for (i32 y = -1; y <= SIDE + 1; ++y)
      for (i32 x = -1; x <= SIDE + 1; ++x) {
        // A corner touches four pixels. With none covered it is outside, with four it is inside,
        // and any mixture puts it on the outline; the outer corner of a box, for example, has one.
        // The loops run one past the square on each side to include points well outside.
        const i32 around = covered(x - 1, y - 1) + covered(x, y - 1) + covered(x - 1, y) + covered(x, y);
        const i32 expected = around == 0 ? 0 : around == 4 ? 1 : ON_OUTLINE;
        const I2COORD point{static_cast<i16>(x), static_cast<i16>(y)};
        ASSERT_EQ(vect_point_inside(polygon, point), expected) << x << " " << y;
        // The expected value travels in `index`, so the comparison below doesn't depend on the
        // order in which the probes come back.
        probes.push_back({.index = expected, .point = point});
      }
    vect_points_winding(polygon, probes);
    for (const NEST_PROBE& probe : probes) ASSERT_EQ(probe.result, probe.index);
  }
}

// Many points at once give what each gives alone, also where slanted edges cross each other and wind around twice.
TEST(PolygonPoints, ManyPointsAtOnce) {
  POLYGON_DICE dice(2);
  for (int round = 0; round < 500; ++round) {
    POLY_VECT polygon;
    const I2COORD start = dice.point();
    VECTORS vectors;
    I2COORD at = start;
    for (i32 n = 2 + dice.below(10); n > 0; --n) {
      const I2COORD to = dice.point();
      vectors.push_back(to - at);
      at = to;
    }
    // The last vector leads back to the start, since the random points before it leave the polygon
    // open.
    vectors.push_back(start - at);
    vect_set_points(polygon, start, vectors);
    std::vector<NEST_PROBE> probes(static_cast<std::size_t>(1 + dice.below(200)));
    for (NEST_PROBE& probe : probes) probe.point = dice.point();
    vect_points_winding(polygon, probes);
    for (const NEST_PROBE& probe : probes) ASSERT_EQ(probe.result, vect_point_inside(polygon, probe.point));
  }
}

TEST(PolygonPoints, PolygonsInsidePolygons) {
  POLYGON_DICE dice(3);
  int inside = 0;
  for (int round = 0; round < 3000; ++round) {
    POLY_REGN a, b;
    dice.polygon(b);
    const I2BOX box = dice.box();
    // With no pixels to look at, `all` would stay true and say nothing about the answer.
    if (box.is_empty()) continue;
    vect_set_box(a, box);
    COVERED in_b(b);
    bool all = true;
    for (i32 y = box.y0; y < box.y1; ++y)
      for (i32 x = box.x0; x < box.x1; ++x) all &= in_b(x, y);
    ASSERT_EQ(vect_inside_vect(a, b), all);
    inside += all;
    // A polygon counts as inside itself, so touching edges don't spoil containment.
    EXPECT_TRUE(vect_inside_vect(b, b));
  }
  // Makes sure that the random boxes gave enough cases with the answer yes.
  EXPECT_GT(inside, 100);
}

TEST(PolygonPoints, SegmentsCrossStrictlyBetweenTheirEnds) {
  POLY_VECT box;
  vect_set_box(box, {10, 10, 30, 30});
  // Strictly between refers to the ends of the segment. One that stops on an edge or joins two
  // edges from within doesn't cross, but one that passes through a corner does: from (5, 15) to
  // (15, 5) it meets (10, 10), while from (4, 15) to (14, 5) it passes just outside.
  const struct {
    I2COORD p, q;
    bool crosses;
  } cases[] = {
      {{0, 20}, {20, 20}, true},   {{0, 20}, {10, 20}, false},  {{10, 20}, {30, 20}, false}, {{0, 20}, {9, 20}, false},
      {{10, 0}, {10, 40}, true},   {{12, 10}, {20, 10}, false}, {{5, 15}, {15, 5}, true},    {{4, 15}, {14, 5}, false},
      {{20, 20}, {20, 20}, false}, {{20, 20}, {50, 50}, true},
  };
  for (const auto& c : cases)
    EXPECT_EQ(vect_segment_crosses(box, c.p, c.q), c.crosses) << c.p.x << " " << c.p.y << " " << c.q.x << " " << c.q.y;
  EXPECT_FALSE(vect_segment_crosses(POLY_VECT{}, {0, 0}, {9, 9}));
}

TEST(PolygonAreas, CountPixels) {
  POLYGON_DICE dice(4);
  for (int round = 0; round < 1000; ++round) {
    POLY_REGN a, b;
    dice.polygon(a);
    dice.polygon(b);
    const I2BOX box = dice.box();
    COVERED in_a(a), in_b(b);
    i32 common = 0, boxed = 0;
    for (i32 y = 0; y < SIDE; ++y)
      for (i32 x = 0; x < SIDE; ++x) {
        common += in_a(x, y) && in_b(x, y);
        boxed += in_a(x, y) && box.x0 <= x && x < box.x1 && box.y0 <= y && y < box.y1;
      }
    ASSERT_EQ(vect_overlap(a, b), common);
    ASSERT_EQ(vect_area_in_box(a, box), boxed);
    // A count of pixels can't decide for an empty box, where 0 equals 0, so the polygon's bounding
    // box has to contain it as well.
    ASSERT_EQ(vect_box_covered(a, box), a.box.contains(box) && boxed == box.width() * box.height());
    ASSERT_EQ(vect_overlap(a, a), a.area);
  }
  POLY_VECT diamond, upright;  // slanted edges, the other way around
  // The diamond has its corners at (0, 10), (10, 20), (20, 10) and (10, 0) and an area of 200.
  // `upright` covers its left half but winds the other way, so the overlap of 100 comes out
  // negative.
  vect_set_points(diamond, {0, 10}, {{10, 10}, {10, -10}, {-10, -10}, {-10, 10}});
  vect_set_points(upright, {0, 0}, {{10, 0}, {0, 20}, {-10, 0}, {0, -20}});
  EXPECT_EQ(vect_overlap(diamond, upright), -100);
  // The box cuts off the left and right tips, each a triangle 5 wide and 10 high with an area of
  // 25: 200 - 50 = 150.
  EXPECT_EQ(vect_area_in_box(diamond, {5, 0, 15, 20}), 150);
}

TEST(PolygonAreas, InnerBoundsTakeTheSpansThatReachTheBox) {
  POLYGON_DICE dice(5);
  for (int round = 0; round < 500; ++round) {
    POLY_REGN polygon;
    dice.polygon(polygon);
    const I2BOX box = dice.box();
    POLY_SPAN_MAP map(polygon, false);
    for (const bool rows : {true, false}) {
      // The same loop serves rows and columns: `first` is the line where the box begins, and
      // `near` and `far` are its limits along each line.
      const i32 first = rows ? box.y0 : box.x0, near = rows ? box.x0 : box.y0, far = rows ? box.x1 : box.y1;
      std::vector<i32> low(static_cast<std::size_t>(rows ? box.height() : box.width())), high(low.size());
      (rows ? vect_row_inner_bounds : vect_column_inner_bounds)(polygon, box, low, high);
      for (std::size_t i = 0; i < low.size(); ++i) {
        const i32 line = first + static_cast<i32>(i);
        const std::span<const i16> spans = rows ? map.row(line) : map.column(line);
        // These values remain when no span reaches the box, and the functions must report the
        // same. Otherwise spans are clipped to the limits: with limits 10 and 20, spans 3 to 12
        // and 18 to 25 give 10 and 20. Merely touching is enough, so a span 4 to 10 gives 10 and
        // 10.
        i32 from = 2147483647, to = -2147483647 - 1;
        for (std::size_t k = 0; k < spans.size(); k += 2)
          if (spans[k + 1] >= near && spans[k] <= far) {
            from = std::min<i32>(from, std::max<i32>(spans[k], near));
            to = std::max<i32>(to, std::min<i32>(spans[k + 1], far));
          }
        ASSERT_EQ(low[i], from);
        ASSERT_EQ(high[i], to);
      }
    }
  }
}

// After a few lines the edges are sorted and followed from one line to the next.
TEST(PolygonSpans, AreTheSameInAnyOrder) {
  POLYGON_DICE dice(7);
  for (int round = 0; round < 200; ++round) {
    POLY_REGN polygon;
    dice.polygon(polygon);
    auto* hole = new POLY_REGN;
    dice.polygon(*hole);
    polygon.children.append_at_end(hole);
    POLY_SPAN_MAP map(polygon, true);
    // The boxes follow each other in no order, so the shared map is also asked for lines before
    // those it has already answered.
    for (const I2BOX box : {dice.box(), dice.box(), polygon.box})
      for (i32 line = box.y0; line < box.y1; ++line) {
        // A new map for each line has nothing to carry over from earlier ones, which makes it the
        // measure for the shared map.
        POLY_SPAN_MAP fresh(polygon, true);
        ASSERT_TRUE(std::ranges::equal(map.row(line), fresh.row(line))) << "row " << line;
      }
  }
}

TEST(PolygonAreas, BoundsAtAPoint) {
  POLY_VECT u_shape;  // open towards the top
  // The legs are 10 wide and the floor runs from y 20 to 30 between them. At x 15 the bounds are
  // therefore 21 and 29, one inside its edges, and the trimmed boxes end exactly at 20 and at 30.
  vect_set_points(u_shape, {0, 0}, {{0, 30}, {30, 0}, {0, -30}, {-10, 0}, {0, 20}, {-10, 0}, {0, -20}, {-10, 0}});
  i32 lo = -100, hi = 100;
  vect_column_bounds(u_shape, {15, 25}, lo, hi);
  EXPECT_EQ(lo, 21);
  EXPECT_EQ(hi, 29);
  I2BOX box(12, 5, 18, 28);
  vect_trim_box_to_edges(u_shape, box, BOX_EDGE::TOP);
  EXPECT_EQ(box, I2BOX(12, 20, 18, 28));
  box = {12, 5, 18, 50};
  vect_trim_box_to_edges(u_shape, box, BOX_EDGE::BOTTOM);
  EXPECT_EQ(box, I2BOX(12, 5, 18, 30));

  POLY_VECT slope;
  vect_set_points(slope, {0, 0}, {{0, 4}, {10, 0}, {0, -2}, {-10, -2}});
  // The entries stand for y -1 to 4. Row -1 misses the polygon and keeps its 99 or -99. The upper
  // edge falls from (0, 0) to (10, 2), so the greatest x is 0 at y 0, 5 at y 1 and 10 from y 2 on.
  std::vector<i32> least(6, 99), most(6, -99);
  vect_row_min_x(slope, -1, least);
  vect_row_max_x(slope, -1, most);
  EXPECT_EQ(least, (std::vector{99, 0, 0, 0, 0, 0}));
  EXPECT_EQ(most, (std::vector{-99, 0, 5, 10, 10, 10}));
}

TEST(PolygonAreas, Shapes) {
  // Direction matters to some queries: the box wound the other way is still a box but not
  // rectangular. The U has two spans in its upper rows, the two boxes pass twice through one
  // point, and the last shape crosses its own edge at x 20, y 30 from its start.
  const struct {
    const char* what;
    VECTORS vectors;
    bool is_box, is_rectangular;
    OUTLINE_CHECK check;
  } cases[] = {
      {"nothing", {}, false, false, OUTLINE_OPEN},
      {"box", {{0, 40}, {50, 0}, {0, -40}, {-50, 0}}, true, true, OUTLINE_SIMPLE},
      {"box, the other way", {{50, 0}, {0, 40}, {-50, 0}, {0, -40}}, true, false, OUTLINE_SIMPLE},
      {"a cut corner", {{0, 40}, {50, 0}, {0, -38}, {-2, -2}, {-48, 0}}, false, true, OUTLINE_DIAGONAL},
      {"a step", {{0, 40}, {50, 0}, {0, -20}, {-25, 0}, {0, -20}, {-25, 0}}, false, false, OUTLINE_SIMPLE},
      {"U", {{0, 40}, {50, 0}, {0, -40}, {-15, 0}, {0, 20}, {-20, 0}, {0, -20}, {-15, 0}}, false, false, OUTLINE_SPANS},
      {"two boxes at a corner",
       {{0, 20}, {20, 0}, {0, 20}, {20, 0}, {0, -20}, {-20, 0}, {0, -20}, {-20, 0}},
       false,
       false,
       OUTLINE_BROKEN},
      {"a loop the wrong way",
       {{0, 40}, {10, 0}, {0, -10}, {30, 0}, {0, 10}, {-20, 0}, {0, -40}, {-20, 0}},
       false,
       false,
       OUTLINE_CROSSED},
  };
  for (const auto& c : cases) {
    POLY_VECT polygon;
    vect_set_points(polygon, {10, 20}, c.vectors);
    EXPECT_EQ(vect_as_box(polygon), c.is_box ? std::optional(polygon.box) : std::nullopt) << c.what;
    EXPECT_EQ(vect_is_rectangular(polygon, {3, 3}), c.is_rectangular) << c.what;
    EXPECT_EQ(vect_check_outline(polygon), c.check) << c.what;
  }
  POLY_VECT open;
  vect_setup(open, {0, 0}, {0, 0, 10, 10}, 100, 40, 1);
  // A single step of 10 down doesn't return to the start, so the outline is open.
  vect_set_step(open, 0, {0, 10});
  EXPECT_EQ(vect_check_outline(open), OUTLINE_OPEN);
}

// What has no notch from above or below holds one span in each row, and slabs cut it exactly.
TEST(PolygonBoxes, NotchesAreFilledAndSlabsCoverTheRest) {
  POLYGON_DICE dice(6);
  for (int round = 0; round < 1000; ++round) {
    std::vector<I2BOX> boxes;  // on one base, so that all notches open upwards
    for (i32 n = 1 + dice.below(6), x = 0; n > 0 && x < SIDE; --n) {
      const i32 width = 1 + dice.below(6);
      boxes.emplace_back(x, dice.below(SIDE - 1), x + width, SIDE);
      // The next box begins where this one ends, so that the union is one connected shape. With
      // tops at 5, 20 and 8 the rows from 8 to 19 hold two spans until the notch in the middle is
      // filled.
      x += width;
    }
    POLY_REGN polygon, filled;
    vect_from_outline(polygon, *as_polygon(rect_union_outlines(boxes).front()));
    vect_from_outline(filled, polygon);
    region_outline_rectify(filled);
    EXPECT_EQ(filled.box, polygon.box);
    EXPECT_EQ(vect_check_outline(filled), OUTLINE_SIMPLE);
    // Filling may add area but must not lose any: the overlap with the old shape is still that
    // whole shape.
    EXPECT_EQ(vect_overlap(filled, polygon), polygon.area);

    const std::vector<I2BOX> slabs = vect_to_slab_boxes(filled);
    i32 area = 0;
    for (const I2BOX& slab : slabs) {
      EXPECT_TRUE(vect_box_covered(filled, slab));
      area += slab.width() * slab.height();
    }
    EXPECT_EQ(area, filled.area);
    EXPECT_TRUE(std::ranges::is_sorted(slabs, {}, &I2BOX::y0));
  }
}

TEST(PolygonBoxes, RingsLoseEntriesAroundTheirEnd) {
  const auto left_of = [](i32 start, i32 n) {
    std::vector<I2COORD> ring;
    for (i16 i = 0; i < 10; ++i) ring.push_back({i, 0});
    point_ring_remove(ring, start, n);
    std::vector<int> left;
    for (const I2COORD p : ring) left.push_back(p.x);
    return left;
  };
  // The ring closes after entry 9, so taking 4 from 8 removes 8, 9, 0 and 1. A start of 12 wraps
  // round to 2 and removes 2, 3 and 4.
  EXPECT_EQ(left_of(8, 4), (std::vector{2, 3, 4, 5, 6, 7}));
  EXPECT_EQ(left_of(12, 3), (std::vector{0, 1, 5, 6, 7, 8, 9}));
  EXPECT_EQ(left_of(3, 10), std::vector<int>{});
}

}  // namespace
}  // namespace zenk
