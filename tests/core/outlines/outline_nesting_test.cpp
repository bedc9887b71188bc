/*
 * Tests the questions of what lies inside what: points in outlines, outlines in outlines, and
 * outlines in polygons. For noise the expected answers come from the tree that tracing builds,
 * where an outline lies inside those above it, or from a slow test of single pixels. On top of the
 * plain questions come the functions that sort lists of nodes into a container, rebuild a whole
 * tree or find the nearest container for many nodes at once. Coordinates are corners of pixels, so
 * a point can lie on an outline, and those cases are tried separately.
 */
#include "Core/ocrclass/outlines/outline_nesting.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/outlines/polygon_points.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// A node counts as lying below itself, so callers that want the strict relation have to leave it
// out. Running off the top of the tree gives null and thus false.
bool lies_below(const POLY_BASE* node, const POLY_BASE* ancestor) {
  while (node && node != ancestor) node = node->parent;
  return node;
}

TEST(OutlineNesting, WindingOfASquare) {
  const TRACED square(bitmap_of({"##", "##"}));
  const POLY_STEP& outline = *square.outlines.at(0);
  // The corner shared by the four pixels. Outlines of ink run so that the winding number inside
  // them is -1.
  EXPECT_EQ(outline_winding_at(outline, {1, 1}), -1);
  for (const I2COORD on : {I2COORD{0, 0}, {2, 1}, {1, 2}}) EXPECT_EQ(outline_winding_at(outline, on), ON_OUTLINE);
  for (const I2COORD out : {I2COORD{3, 1}, {1, 3}, {-1, 1}}) EXPECT_EQ(outline_winding_at(outline, out), 0);
}

TEST(OutlineNesting, ABatchAnswersLikeSinglePoints) {
  const TRACED traced(draw_noise(90, 70, 6, 55, 11));
  std::mt19937 random(1);
  for (const POLY_STEP* outline : traced.outlines)
    for (const int count : {3, 60, 900}) {
      // The points reach 5 beyond the picture on the left and at the top, and up to 5 beyond it on
      // the other sides. The subtraction is unsigned and the cast brings it back: 2 - 5 becomes
      // -3.
      std::vector<NEST_PROBE> probes(static_cast<std::size_t>(count));
      for (NEST_PROBE& probe : probes)
        probe.point = {static_cast<i16>(random() % 100 - 5), static_cast<i16>(random() % 80 - 5)};
      outline_winding_batch(*outline, probes);
      for (const NEST_PROBE& probe : probes) ASSERT_EQ(probe.result, outline_winding_at(*outline, probe.point));
    }
}

TEST(OutlineNesting, AnOutlineLiesInsideThoseAboveItInTheTree) {
  const TRACED traced(draw_noise(110, 90, 5, 50, 12));
  for (const POLY_STEP* a : traced.outlines)
    for (const POLY_STEP* b : traced.outlines) ASSERT_EQ(outline_inside_outline(*a, *b), lies_below(a, b));
  // Nor does it lie inside what only bends around it.
  const TRACED beside(bitmap_of({
      "#....",
      "#.##.",
      "#.##.",
      "#....",
      "#####",
  }));
  // The block lies within the box of the bent outline, so comparing boxes would not be enough.
  EXPECT_FALSE(outline_inside_outline(*beside.outlines.at(1), *beside.outlines.at(0)));
}

TEST(OutlineNesting, NodesGoIntoTheirContainer) {
  TRACED traced(draw_noise(120, 100, 5, 50, 13));
  for (POLY_STEP* container : traced.outlines) {
    std::vector<POLY_BASE*> candidates, inside, expected_inside, expected_rest;
    for (POLY_STEP* outline : traced.outlines) {
      candidates.push_back(outline);
      (outline != container && lies_below(outline, container) ? expected_inside : expected_rest).push_back(outline);
    }
    // Moves what lies inside from the candidates to the other list. Both must keep the order they
    // had, and the container itself stays among the candidates.
    outline_nest_into(*container, candidates, inside);
    EXPECT_EQ(inside, expected_inside);
    EXPECT_EQ(candidates, expected_rest);
  }
}

// Takes the tree apart into one list and puts it together again.
TEST(OutlineNesting, AListBecomesATreeAgain) {
  for (u32 seed = 0; seed < 10; ++seed) {
    TRACED traced(draw_noise(120, 100, 2 + seed % 4, 50, seed));
    std::vector<POLY_BASE*> parents;
    // Has to be noted before the nodes are unlinked, as it is what the rebuilt tree is compared
    // with.
    for (const POLY_STEP* outline : traced.outlines) parents.push_back(outline->parent);
    POLY_LIST loose;
    for (POLY_STEP* outline : traced.outlines) {
      outline->parent->children.unlink(outline);
      loose.append_at_end(outline);
    }
    // Inner containers first: what has found its place is gone from the list.
    for (std::size_t i = traced.outlines.size(); i-- > 0;) {
      POLY_LIST found;
      // By now whatever lies deeper has been hung under its own container, so what is still loose
      // inside this outline is its direct children.
      outline_tree_nest(*traced.outlines[i], loose, found, nullptr);
      poly_add_children(*traced.outlines[i], found);
    }
    // What no outline has claimed belongs directly under the root.
    outline_tree_nest(traced.root, loose, traced.root.children, nullptr);
    EXPECT_TRUE(loose.empty());
    for (std::size_t i = 0; i < parents.size(); ++i)
      EXPECT_EQ(traced.outlines[i]->parent, parents[i]) << seed << " " << i;
  }
}

TEST(OutlineNesting, NodesOnTheContainersOutline) {
  const TRACED traced(bitmap_of({
      "....##",
      "....##",
      "......",
      "####..",
      "####..",
      "####..",
  }));
  // The small block has the box (4, 0, 6, 2), the large one (0, 3, 4, 6). Touching a container's
  // side from within counts as inside, touching it from outside does not.
  POLY_STEP &small = *traced.outlines.at(0), &large = *traced.outlines.at(1);
  const struct {
    I2BOX container;
    bool small, large;
  } cases[] = {
      {{4, 0, 6, 2}, true, false},  // all of its points lie on the outline
      {{0, 0, 6, 6}, true, true},
      {{0, 1, 4, 6}, false, true},   // starts at a corner
      {{0, 0, 4, 3}, false, false},  // touches both from outside
  };
  for (const auto& c : cases) {
    POLY_VECT container;
    vect_set_box(container, c.container);
    std::vector<POLY_BASE*> candidates{&small, &large}, inside, expected;
    if (c.small) expected.push_back(&small);
    if (c.large) expected.push_back(&large);
    outline_nest_into(container, candidates, inside);
    EXPECT_EQ(inside, expected) << c.container.x0 << " " << c.container.y0;
  }
}

TEST(OutlineNesting, OutlinesInsidePolygons) {
  const PIXELS noise = draw_noise(200, 160, 4, 20, 14);
  const TRACED traced(noise);
  const std::vector<std::vector<I2COORD>> polygons{
      {{0, 150}, {180, 0}, {0, -150}, {-180, 0}},
      {{0, 150}, {180, 0}, {0, -60}, {-90, 0}, {0, -90}, {-90, 0}},                              // an L
      {{0, 140}, {40, 0}, {0, -80}, {64, 0}, {0, 80}, {76, 0}, {0, -120}, {-140, 0}, {0, -20}},  // a bridge
  };
  for (const auto& vectors : polygons) {
    POLY_VECT polygon, twice;
    // Everything is doubled so that middles of pixels have whole coordinates. They are odd while
    // the polygon's corners are even, so a middle never lies on one of its sides: pixel (8, 8) has
    // its middle at (17, 17), next to the corner (16, 16).
    vect_set_points(polygon, {8, 8}, vectors);
    std::vector<I2COORD> doubled = vectors;
    for (I2COORD& v : doubled) v *= 2;
    vect_set_points(twice, {16, 16}, doubled);
    i32 inside = 0;
    for (const POLY_STEP* outline : traced.outlines) {
      // By the middle of every pixel.
      PIXELS ink = empty_bitmap(200, 160);
      outline_fill_into_pixels(*outline, outline->box.x0, outline->box.y0, ink);
      bool expected = true;
      for (i32 y = outline->box.y0; y < outline->box.y1; ++y)
        for (i32 x = outline->box.x0; x < outline->box.x1; ++x) {
          const I2COORD middle{static_cast<i16>(2 * x + 1), static_cast<i16>(2 * y + 1)};
          expected = expected && (!is_ink(ink, x, y) || vect_point_inside(twice, middle) != 0);
        }
      inside += expected;
      ASSERT_EQ(outline_inside_polygon(*outline, polygon), expected);
    }
    // Both answers have to occur often enough for the comparison to mean something.
    EXPECT_GT(inside, 20);
    EXPECT_LT(inside, static_cast<i32>(traced.outlines.size()) - 20);
  }
}

TEST(OutlineNesting, InsidePoints) {
  const TRACED traced(bitmap_of({
      "#.......",
      "#.......",
      "#.......",
      "#.......",
      "#.......",
      "########",
  }));
  POLY_STEP& bent = *traced.outlines.at(0);
  // The middle of the box, (4, 3), lies on paper, so the point moves down to the bar at y = 5.
  EXPECT_EQ(outline_inside_point(bent), (I2COORD{4, 5}));
  EXPECT_TRUE(poly_test_flag(bent, POLY_WRAPS_TESTED));
  EXPECT_FALSE(poly_test_flag(bent, POLY_WRAPS_CENTRE));
  // The second call finds the flags already set and must still give the same point.
  EXPECT_EQ(outline_inside_point(bent), (I2COORD{4, 5}));

  POLY_VECT polygon;
  vect_set_points(polygon, {0, 0}, {{0, 60}, {80, 0}, {0, -10}, {-70, 0}, {0, -50}, {-10, 0}});
  // Again the middle of the box, (40, 30), is outside, and the foot of the shape begins at y = 50.
  EXPECT_EQ(outline_inside_point(polygon), (I2COORD{40, 50}));
  vect_set_box(polygon, {10, 10, 20, 40});
  // Drops any mark left by the call before, which was about another shape. The middle of the new
  // box is inside and can be taken as it is.
  polygon.flags = 0;
  EXPECT_EQ(outline_inside_point(polygon), (I2COORD{15, 25}));
}

TEST(OutlineNesting, FindsWhatIsDirectlyAroundEachOfMany) {
  for (u32 seed = 0; seed < 20; ++seed) {
    const TRACED traced(draw_noise(120, 100, 2 + seed % 4, 50, seed));
    std::vector<POLY_BASE*> nodes(traced.outlines.begin(), traced.outlines.end());
    // The tracing order puts containers before their contents; shuffling shows that the search
    // doesn't depend on it.
    std::shuffle(nodes.begin(), nodes.end(), std::mt19937(seed));
    const std::vector<i32> around = innermost_containers(nodes, nodes.size());
    for (std::size_t i = 0; i < nodes.size(); ++i) {
      // The results are positions in the shuffled list; a negative one means that no node is
      // around, which leaves the root.
      const POLY_BASE* container = around[i] < 0 ? &traced.root : nodes[around[i]];
      ASSERT_EQ(container, nodes[i]->parent) << seed;
    }
  }
}

}  // namespace
}  // namespace zenk
