/*
 * Checks the cell map, a grid of flag bytes for squares of 8 x 8 pixels, against slower or
 * hand-made answers. Counting is compared with a plain loop over the cells, and painting of
 * outlines, polygons and clumps with sets of cells worked out in the test. Random input comes from
 * a generator with a fixed seed. Several tests paint and then clear again, and expect the map to
 * be as blank as before.
 */
#include "Engine/pparse/records/cell_map.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <set>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/regions/polygon_spans.h"
#include "host/image/image.h"

namespace zenk {
namespace {

using Cells = std::set<std::pair<i32, i32>>;  // column, row

// A cell qualifies when it has all of the given bits, not just one of them.
Cells cells_with(const CellMap& map, u8 bits) {
  Cells cells;
  for (i32 y = 0; y < map.height(); ++y)
    for (i32 x = 0; x < map.width(); ++x)
      if ((map.row(y)[x] & bits) == bits) cells.insert({x, y});
  return cells;
}

// The right and lower ends are exclusive, so block(1, 1, 2, 2) is a single cell.
Cells block(i32 x0, i32 y0, i32 x1, i32 y1) {
  Cells cells;
  for (i32 y = y0; y < y1; ++y)
    for (i32 x = x0; x < x1; ++x) cells.insert({x, y});
  return cells;
}

// Both ends of the range can come up. The seed makes a failing round repeat on the next run,
// though another standard library may turn the same random bits into other numbers.
class Dice {
 public:
  i32 operator()(i32 lo, i32 hi) { return std::uniform_int_distribution<i32>(lo, hi)(random_); }

 private:
  std::mt19937 random_{20};
};

// Bytes from 0 to 255 give any mix of flags, including ones that painting would hardly produce
// together.
CellMap random_map(Dice& dice, i32 width, i32 height, I2COORD origin) {
  CellMap map(width, height, origin);
  for (u8& cell : map.cells()) cell = static_cast<u8>(dice(0, 255));
  return map;
}

TEST(CellMap, CountsAsCellByCell) {
  Dice dice;
  for (i32 round = 0; round < 400; ++round) {
    const CellMap map = random_map(dice, dice(1, 40), dice(1, 30), {static_cast<i16>(dice(0, 99)), 13});
    const auto random_box = [&] {
      // Boxes may lie partly or wholly off the map, and a negative width or height turns them
      // inside out.
      const i32 x = dice(-200, 400), y = dice(-200, 400);
      return I2BOX(x, y, x + dice(-20, 300), y + dice(-20, 300));
    };
    const I2BOX box = random_box(), excluded = random_box();
    const bool exclude = round % 2;
    const auto inside = [&map](const I2BOX& b, i32 x, i32 y) {
      // Both end cells belong to the box, even if it just touches them: with the origin at 0, a
      // box from x 0 to 8 covers columns 0 and 1.
      return map.column_of(b.x0) <= x && x <= map.column_of(b.x1) && map.row_of(b.y0) <= y && y <= map.row_of(b.y1);
    };
    CELL_COUNTS expected;
    for (i32 y = 0; y < map.height(); ++y)
      for (i32 x = 0; x < map.width(); ++x) {
        if (!inside(box, x, y) || (exclude && inside(excluded, x, y))) continue;
        const u8 cell = map.at(x, y);
        expected.text += (cell & CELL_TEXT) != 0;
        // A cell with both noise and graphic counts once here, and the same cell may count as text
        // and maybe too.
        expected.non_text += (cell & (CELL_NOISE | CELL_GRAPHIC)) != 0;
        expected.maybe += (cell & CELL_MAYBE) != 0;
      }
    const CELL_COUNTS counts = count_cells_in_box(map, box, exclude ? &excluded : nullptr);
    EXPECT_EQ(counts.text, expected.text);
    EXPECT_EQ(counts.non_text, expected.non_text);
    EXPECT_EQ(counts.maybe, expected.maybe);
  }
}

TEST(CellMap, TurnsBackToWhatItWas) {
  Dice dice;
  const CellMap map = random_map(dice, 7, 4, {30, 500});
  // Cell x, y of the 7 x 4 map moves to column y and row 6 - x, so 6, 3 comes to 3, 0. Unequal
  // sides would show a mix-up of width and height.
  const CellMap left = rotate_map_left(map);
  EXPECT_EQ(left.width(), 4);
  EXPECT_EQ(left.at(3, 0), map.at(6, 3));  // the lower right corner comes to the upper right
  EXPECT_EQ(left.at(0, 0), map.at(6, 0));
  EXPECT_EQ(rotate_map_right(left), map);
  EXPECT_EQ(rotate_map_left(rotate_map_right(map)), map);
}

TEST(CellMap, OutlinesPaintTheCellsOfTheirPoints) {
  Dice dice;
  PIXELS ink;
  ink.allocate(160, 120, 1, 300, 300);
  for (i32 i = 0; i < 40; ++i) {  // blots, some with holes
    const i32 x = dice(0, 150), y = dice(0, 100), h = dice(1, 20);
    // Each blot is one byte wide, and since the byte is never 0 every row of it changes; where
    // blots overlap, ink can vanish again.
    for (i32 row = y; row < std::min(y + h, 120); ++row) *ink.image_data(x, row) ^= static_cast<u8>(dice(1, 255));
  }
  POLY_LIST tree;
  POLY_BASE& page = region_from_box(160, 120, tree);
  load_outlines_into_tree(ink, tree, false);
  // Smaller than the page, so that some outlines reach beyond it.
  const CellMap blank(12, 9, {24, 16});
  for (POLY_BASE* node : page.children) {
    const POLY_STEP& outline = *as_outline(node);
    for (const bool recurse : {false, true}) {
      Cells expected;
      poly_tree_visit(static_cast<const POLY_BASE&>(outline), [&](const POLY_BASE& part) {
        for_each_step(static_cast<const POLY_STEP&>(part), [&](i32 x, i32 y, int) {
          // Integer division rounds towards zero, so x from 17 to 23 gives column 0 like x from 24
          // to 31. Points up to 7 pixels left of the map or above it thus count for its first
          // column or row.
          if (blank.contains((x - 24) / 8, (y - 16) / 8)) expected.insert({(x - 24) / 8, (y - 16) / 8});
        });
        // Returning false stops the walk at the outline itself, which leaves its holes out.
        return recurse;
      });
      CellMap map = blank;
      paint_outline_cells(outline, map, CELL_NOISE | CELL_SPREAD, recurse);
      EXPECT_EQ(cells_with(map, CELL_NOISE | CELL_SPREAD), expected);
      // The last argument clears the bits instead of setting them, over the same cells.
      paint_outline_cells(outline, map, CELL_NOISE | CELL_SPREAD, recurse, false);
      EXPECT_EQ(map, blank);
    }
  }
}

POLY_REGN& make_polygon(POLY_REGN& region, const std::vector<I2COORD>& corners) {
  std::vector<I2COORD> vectors;
  // The modulo leads the last vector back to the first corner, so the polygon is closed.
  for (std::size_t i = 0; i < corners.size(); ++i) vectors.push_back(corners[(i + 1) % corners.size()] - corners[i]);
  vect_set_points(region, corners.front(), vectors);
  return region;
}

TEST(CellMap, PolygonsFillTheirCells) {
  CellMap map(20, 20, {100, 100});
  // An L over cells 2 to 10, whose upper part ends at cell 5.
  POLY_REGN region;
  make_polygon(region, {{116, 116}, {116, 180}, {180, 180}, {180, 148}, {140, 148}, {140, 116}});
  // With the origin at 100, x 116 is column 2, 140 is column 5 and 180 is column 10; the fill
  // stops before the cells in which the right and lower edges lie.
  Cells inside = block(2, 2, 5, 10);
  inside.merge(block(5, 6, 10, 10));
  const auto filled = [](const std::vector<CELL_RUN>& runs) {
    Cells cells;
    for (const CELL_RUN& run : runs) cells.merge(block(run.x0, run.y, run.x1, run.y + 1));
    return cells;
  };
  EXPECT_EQ(filled(polygon_cells(map, region)), inside);

  // Painting also takes in the cells of the right edges, columns 5 and 10, but still not row 10
  // below.
  Cells touched = block(2, 2, 6, 6);
  touched.merge(block(2, 6, 11, 10));
  paint_node_into_map(region, map, CELL_GRAPHIC);
  EXPECT_EQ(cells_with(map, CELL_GRAPHIC), touched);
  clear_node_from_map(region, map, CELL_GRAPHIC);
  EXPECT_EQ(map, CellMap(20, 20, {100, 100}));

  auto* hole = new POLY_REGN;
  poly_add_child(region, &make_polygon(*hole, {{124, 156}, {124, 172}, {148, 172}, {148, 156}}));
  // The hole from 124, 156 to 148, 172 covers columns 3 to 5 and rows 7 and 8. It is taken out
  // when the last argument asks for it.
  for (const auto& cell : block(3, 7, 6, 9)) inside.erase(cell);
  EXPECT_EQ(filled(polygon_cells(map, region, true)), inside);

  // Most of it lies outside.
  EXPECT_EQ(filled(polygon_cells(CellMap(2, 2, {132, 140}), region)), (Cells{{0, 0}, {0, 1}, {1, 1}}));
}

TEST(CellMap, TracedPolygonsHaveNoGaps) {
  Dice dice;
  for (i32 round = 0; round < 200; ++round) {
    std::vector<I2COORD> corners;
    for (i32 i = dice(3, 6); i > 0; --i)
      corners.push_back({static_cast<i16>(dice(0, 399)), static_cast<i16>(dice(0, 299))});
    POLY_REGN region;
    make_polygon(region, corners);
    // 50 x 38 cells hold 400 x 304 pixels, so no corner up to 399, 299 falls off the map.
    CellMap map(50, 38);
    trace_polygon_cells(region, map, CELL_SEPARATOR);
    const Cells traced = cells_with(map, CELL_SEPARATOR);
    // All of it can be reached over edges from one cell, and it passes every corner near the straight lines.
    Cells open{*traced.begin()}, seen = open;
    while (!open.empty()) {
      const auto [x, y] = *open.begin();
      open.erase(open.begin());
      // Diagonal neighbours do not count. A cell goes into the open set just once, when it is
      // first seen, so the search ends.
      for (const auto& next : Cells{{x + 1, y}, {x - 1, y}, {x, y + 1}, {x, y - 1}})
        if (traced.count(next) && seen.insert(next).second) open.insert(next);
    }
    EXPECT_EQ(seen, traced);
    for_each_vector(region, [&](i32 x, i32 y, I2COORD) { EXPECT_TRUE(traced.count({x / 8, y / 8})); });
  }
}

// A narrow box marks every cell it touches: 12 to 20 gives columns 1 and 2. A wide one first loses
// a pixel on each side: 7 to 33 becomes 8 to 32 and gives columns 1 to 3 instead of 0 to 4. In the
// last two cases painting ends with cell 8, although the map has a column 9.
TEST(CellMap, ClumpsPaintTheirBox) {
  const struct {
    const char* what;
    I2BOX box;
    Cells cells;
  } cases[] = {
      {"narrow, inside a cell", {9, 9, 15, 15}, block(1, 1, 2, 2)},
      {"narrow, over an edge", {12, 9, 20, 15}, block(1, 1, 3, 2)},
      {"wide: a pixel beyond an edge does not count", {7, 7, 33, 17}, block(1, 1, 4, 2)},
      {"at the right and bottom edge", {60, 60, 80, 80}, block(7, 7, 9, 9)},
      {"beyond the map", {-40, 16, 300, 24}, block(0, 2, 9, 3)},
  };
  for (const auto& c : cases) {
    TTBK_INFO maps(I2BOX(0, 0, 64, 64));  // 10 x 10 cells
    CLUMP clump;
    clump.box = c.box;
    paint_clump_into_map(clump, CELL_TEXT, 0, false, maps);
    EXPECT_EQ(cells_with(maps.cells, CELL_TEXT | CELL_HTEXT), c.cells) << c.what;
    // At level 0 the level map stays blank.
    EXPECT_EQ(maps.levels, CellMap(I2BOX(0, 0, 64, 64)));
  }
}

TEST(CellMap, ClumpsPaintTheirKindAndLevel) {
  TTBK_INFO maps(I2BOX(0, 0, 64, 64));
  CLUMP clump;
  clump.box = {8, 8, 16, 16};
  clump_set_flags(clump, CLUMP::VERTICAL);
  paint_clump_into_map(clump, CELL_TEXT, 10, false, maps);
  paint_clump_into_map(clump, CELL_TEXT, 20, false, maps);
  EXPECT_EQ(maps.cells.at(1, 1), CELL_TEXT | CELL_VTEXT);
  // The second level does not simply replace the first: 10 and then 20 leave 15.
  EXPECT_EQ(maps.levels.at(1, 1), 15);
  paint_clump_into_map(clump, CELL_GRAPHIC, 0, false, maps);  // it has no outlines
  EXPECT_EQ(maps.cells.at(1, 1), CELL_TEXT | CELL_VTEXT);
  // With true the box is painted although there are no outlines. The new bit joins those already
  // there, and the level is kept.
  paint_clump_into_map(clump, CELL_NOISE, 0, true, maps);
  EXPECT_EQ(maps.cells.at(1, 1), CELL_TEXT | CELL_VTEXT | CELL_NOISE);
  EXPECT_EQ(maps.levels.at(1, 1), 15);
}

}  // namespace
}  // namespace zenk
