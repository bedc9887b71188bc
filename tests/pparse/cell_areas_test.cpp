/*
 * Marks cells of a coarse map and checks the regions made from them. The first test goes step by
 * step: cell_outlines traces the cells that have a wanted bit and no unwanted one, and
 * region_from_cells turns each outline of the resulting tree into a region. The second lets
 * regions_from_map do the whole job and looks at text direction and holes.
 */
#include "Engine/pparse/records/cell_areas.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/chain_outline.h"

namespace zenk {
namespace {

// A ring with an island, and what touches it at a corner.
TEST(CellAreas, RegionsCoverTheirCells) {
  const char* const rows[] = {
      "........",  //
      ".#####..",  //
      ".#...#..",  //
      ".#.o.#..",  //
      ".#...#..",  //
      ".##x##..",  //
      "......o.",
  };
  CellMap map(8, 7, {103, 50});
  for (i32 y = 0; y < 7; ++y)
    for (i32 x = 0; x < 8; ++x) {
      const char c = rows[y][x];
      map.row(y)[x] = c == '#' ? CELL_SPREAD : c == 'o' ? CELL_MAYBE : c == 'x' ? CELL_SPREAD | CELL_SEPARATOR : 0;
    }
  // Collects box and area in cells for each node of the tree, parents before their children;
  // none_of names the bits that keep a cell out.
  const auto areas = [&](u8 none_of) {
    std::vector<std::pair<I2BOX, i32>> regions;
    const POLY_LIST outlines = cell_outlines(map, CELL_SPREAD | CELL_MAYBE, none_of);
    for (const POLY_BASE* top : outlines) {
      EXPECT_EQ(top->parent, nullptr);
      poly_tree_visit(*top, [&](const POLY_BASE& node) {
        const auto region = region_from_cells(map, static_cast<const POLY_STEP&>(node), TEXT_REGN);
        EXPECT_EQ(region->type, TEXT_REGN);
        regions.emplace_back(region->box, region->area / (CELL_SIZE * CELL_SIZE));
      });
    }
    return regions;
  };
  using Regions = std::vector<std::pair<I2BOX, i32>>;
  const I2BOX island{127, 74, 135, 82};
  // The cell at the lower right joins the ring over a corner, so the outer outline spans 6 x 6
  // cells and encloses 25 + 1 of them. The hole counts as -9 with the island still in it, and the
  // island gives 1 back: 26 - 9 + 1 = 18 marked cells.
  EXPECT_EQ(areas(0), (Regions{{{111, 58, 159, 106}, 26}, {{119, 66, 143, 90}, -9}, {island, 1}}));
  // The separator opens the ring: the bay is outside, and so is the island.
  Regions open = areas(CELL_SEPARATOR);
  // The two outlines are now both at the top of the tree; sorting by area makes the comparison
  // independent of their order.
  std::sort(open.begin(), open.end(), [](const auto& a, const auto& b) { return a.second < b.second; });
  // Without the separator cell 15 cells of the ring are left, and the one at the corner makes 16.
  EXPECT_EQ(open, (Regions{{island, 1}, {{111, 58, 159, 106}, 16}}));
}

TEST(CellAreas, TextKnowsItsDirectionAndHoles) {
  CellMap map(20, 10);
  for (i32 y = 1; y < 6; ++y)
    for (i32 x = 1; x < 6; ++x) {
      map.add(x, y, CELL_SPREAD | CELL_HTEXT);
      // The right block has 25 vertical cells and 10 that are horizontal as well, so its direction
      // comes from the larger share.
      map.add(x + 8, y, CELL_SPREAD | CELL_VTEXT | (y < 3 ? CELL_HTEXT : 0));
    }
  // Cell 3, 3 begins at pixel 24, which gives the hole's box of 24 to 32.
  map.row(3)[3] = 0;
  for (const bool with_holes : {false, true}) {
    POLY_LIST regions;
    regions.append_at_end(new POLY_REGN);  // goes
    regions_from_map(map, with_holes, regions);
    ASSERT_EQ(regions.size(), 2);
    for (const POLY_BASE* node : regions) {
      const POLY_REGN& region = *as_region(node);
      const bool left = region.box == I2BOX(8, 8, 48, 48);
      EXPECT_EQ(region_test_flags(region, POLY_REGN::VERTICAL_TEXT), !left);
      EXPECT_EQ(region.children.size(), left && with_holes ? 1 : 0);
      for (const POLY_BASE* hole : region.children) EXPECT_EQ(hole->box, I2BOX(24, 24, 32, 32));
    }
  }
}

}  // namespace
}  // namespace zenk
