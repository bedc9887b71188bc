/*
 * Tests `rect_union_outlines` in two ways. Hand-made boxes are compared with a text of the outline
 * tree, which fixes nesting, sibling order and joins at corners. Random boxes are painted cell by
 * cell, and the outlines must fill the same cells with the same total border length. Coordinates
 * grow right and down, and far edges are exclusive.
 */
#include "Core/ocrclass/regions/rectangle_union.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "Core/ocrclass/records/vector_polygon.h"
#include "Core/ocrclass/regions/polygon_spans.h"

namespace zenk {
namespace {

using BOXES = std::vector<I2BOX>;

// "(x0 y0 x1 y1 [children])" for every outline, in order.
std::string shape_of(const DLIST<POLY_BASE>& nodes) {
  std::string text;
  for (const POLY_BASE* node : nodes) {
    const I2BOX& b = node->box;
    for (const i32 v : {b.x0, b.y0, b.x1, b.y1}) text += std::to_string(v) + " ";
    // The loop leaves a space at the end, which becomes the opening bracket.
    text.back() = '(';
    text += shape_of(node->children) + ")";
  }
  return text;
}

TEST(RectangleUnion, NestsOutlinesAndJoinsAtCorners) {
  const BOXES frame{{0, 0, 50, 5}, {0, 45, 50, 50}, {0, 0, 5, 50}, {45, 0, 50, 50}};
  BOXES frames = frame;
  // The same frame at half size, 12 further in. Near edges round down and far ones up, so the bar
  // 0 0 50 5 becomes 12 12 37 15.
  for (I2BOX b : frame) frames.emplace_back(b.x0 / 2 + 12, b.y0 / 2 + 12, (b.x1 + 1) / 2 + 12, (b.y1 + 1) / 2 + 12);
  const BOXES arch{{0, 0, 20, 2}, {0, 0, 2, 20}, {18, 0, 20, 20}, {8, 5, 12, 8}};
  BOXES closed_arch = arch;
  closed_arch.emplace_back(0, 18, 20, 20);
  const struct {
    const char* what;
    BOXES boxes;
    std::string shape;
  } cases[] = {
      {"nothing", {}, ""},
      {"no extent", {{3, 3, 3, 9}, {5, 5, 2, 9}}, ""},
      {"an empty box on an edge", {{0, 0, 10, 10}, {4, 10, 8, 10}}, "0 0 10 10()"},
      {"side by side", {{0, 0, 10, 10}, {10, 0, 20, 10}}, "0 0 20 10()"},
      {"lower first, then further right",
       {{0, 0, 5, 10}, {10, 0, 15, 12}, {20, 0, 25, 10}},
       "10 0 15 12()20 0 25 10()0 0 5 10()"},
      {"a frame", frame, "0 0 50 50(5 5 45 45())"},
      {"a frame in a frame", frames, "0 0 50 50(5 5 45 45(12 12 37 37(15 15 34 34())))"},
      {"lower right corner", {{0, 0, 10, 10}, {10, 10, 20, 20}}, "0 0 20 20()"},
      {"lower left corner", {{10, 0, 20, 10}, {0, 10, 10, 20}}, "0 0 20 20()"},
      {"joined on the left, a corner on the right",
       {{0, 0, 2, 10}, {6, 0, 8, 10}, {1, 10, 6, 20}},
       "0 0 6 20()6 0 8 10()"},
      {"a corner on the left, joined on the right", {{0, 0, 2, 10}, {6, 0, 8, 10}, {2, 10, 7, 20}}, "0 0 8 20()"},
      {"a box in a bay", arch, "0 0 20 20(8 5 12 8())"},
      {"a box in a hole", closed_arch, "0 0 20 20(2 2 18 18(8 5 12 8()))"},
  };
  // Siblings come lowest bottom first, and from right to left where the bottoms are equal.
  for (const auto& c : cases) EXPECT_EQ(shape_of(rect_union_outlines(c.boxes)), c.shape) << c.what;
}

// Every outline starts in its lowest row, where it was closed: a hole at the right end of its bottom, going up, any
// other at the left end, going right.
void expect_well_formed(const POLY_VECT& outline) {
  const std::vector<I2COORD>& v = outline.points;
  ASSERT_GE(v.size(), 4u);
  EXPECT_GT(outline.area, 0);
  EXPECT_EQ(outline.start.y, outline.box.y1);
  I2COORD sum;
  for (std::size_t i = 0; i < v.size(); ++i) {
    const I2COORD next = v[(i + 1) % v.size()];
    // Sides alternate between the axes, so none has zero length and none is split in two.
    EXPECT_TRUE((v[i].x == 0) != (v[i].y == 0) && (v[i].x == 0) == (next.y == 0));
    sum += v[i];
  }
  EXPECT_EQ(sum, I2COORD{});
  EXPECT_TRUE(v[0].x > 0 || v[0].y < 0);
}

TEST(RectangleUnion, CoversWhatTheBoxesCover) {
  constexpr i32 SIDE = 24;
  std::mt19937 random(3);
  const auto throw_dice = [&](i32 n) { return static_cast<i32>(random() % static_cast<u32>(n)); };
  for (int round = 0; round < 4000; ++round) {
    BOXES boxes;
    const i32 largest = 2 + throw_dice(SIDE);
    // Makes 1 to 20 boxes. Sides can be 0 long, so boxes without extent are among them.
    for (i32 n = throw_dice(20); n >= 0; --n) {
      const i32 x = throw_dice(SIDE), y = throw_dice(SIDE);
      boxes.emplace_back(x, y, std::min(x + throw_dice(largest), SIDE), std::min(y + throw_dice(largest), SIDE));
    }
    // One more column and row than a box can cover. They stay 0, so a border at 24 is counted like
    // the others.
    std::vector<u8> covered((SIDE + 1) * (SIDE + 1)), filled(covered.size());
    const auto at = [](i32 x, i32 y) { return static_cast<std::size_t>(y * (SIDE + 1) + x); };
    for (const I2BOX& b : boxes)
      for (i32 y = b.y0; y < b.y1; ++y)
        for (i32 x = b.x0; x < b.x1; ++x) covered[at(x, y)] = 1;
    i32 border = 0, perimeter = 0;
    // A unit of border lies where a cell differs from its left neighbour or, in the next loop, its
    // upper one. A box 2 wide and 1 high gives 2 + 4 = 6.
    for (i32 y = 0; y <= SIDE; ++y)
      for (i32 x = 0; x <= SIDE; ++x) border += covered[at(x, y)] != (x > 0 && covered[at(x - 1, y)]);
    for (i32 y = 0; y <= SIDE; ++y)
      for (i32 x = 0; x <= SIDE; ++x) border += covered[at(x, y)] != (y > 0 && covered[at(x, y - 1)]);

    const POLY_LIST outlines = rect_union_outlines(boxes);
    for (const POLY_BASE* top : outlines)
      poly_tree_visit(*top, [&](const POLY_BASE& node) {
        const POLY_VECT& outline = *as_polygon(&node);
        expect_well_formed(outline);
        perimeter += outline.measure;
        // `false` keeps children in the spans, so a hole's cells flip twice and end at 0, and
        // those of a box in the hole flip three times and end at 1.
        POLY_SPAN_MAP map(outline, false);
        for (i32 y = 0; y < SIDE; ++y) {
          const auto ends = map.row(y);
          for (std::size_t i = 0; i < ends.size(); i += 2)
            for (i32 x = ends[i]; x < ends[i + 1]; ++x) filled[at(x, y)] ^= 1;
        }
      });
    ASSERT_EQ(filled, covered) << "round " << round;
    // The fill alone can't tell joined boxes from separate ones. Two boxes of 10 by 10 side by
    // side have 80 of border apart, but 60 joined.
    ASSERT_EQ(perimeter, border) << "round " << round;
  }
}

}  // namespace
}  // namespace zenk
