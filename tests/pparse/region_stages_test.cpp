/*
 * Checks single stages of the region parse: the reporting of clumps to a callback, and the
 * combination of cell maps. The map tests share a small region map that is offset against the
 * page, so that each result also shows whether cells are matched by their position on the page and
 * whether cells beyond its end are left alone.
 */
#include "Engine/pparse/region_stages.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/clump.h"

namespace zenk {
namespace {

TEST(RegionStages, ClumpsAreReportedUntilTheCallerHasEnough) {
  engine_state().allow();
  PIXELS page;
  page.allocate(200, 100, 1, 300, 300);
  POLY_LIST tree;
  POLY_REGN region;
  vect_set_box(region, {0, 0, 200, 100});
  for (i32 x = 0; x < 5; ++x) {
    auto* clump = new CLUMP;
    clump->box = {x * 20, 10, x * 20 + 15, 40};
    region.clumps.append_at_end(clump);
  }
  std::vector<i32> lefts;
  ParseJob job{.image = page, .tree = tree};
  job.callback_context = &lefts;
  job.clump_callback = [](i32 left, i32, i32, i32, i32, i32, i32, void* context) -> i32 {
    auto& seen = *static_cast<std::vector<i32>*>(context);
    seen.push_back(left);
    // The third call returns 0, so the clumps at 60 and 80 are not reported.
    return seen.size() < 3;
  };
  parse_region_stages(job, region);
  EXPECT_EQ(lefts, (std::vector<i32>{0, 20, 40}));
}

// A map of 4 x 2 cells whose upper left corner lies in cell (5, 3) of the page.
class RegionStageMaps : public testing::Test {
 protected:
  // Cells are given row by row. At most eight fit; a longer list would be copied past the end of
  // the map.
  CellMap map_of(std::initializer_list<u8> cells) const {
    CellMap map(4, 2, {42, 29});
    std::copy(cells.begin(), cells.end(), map.cells().begin());
    return map;
  }
};

TEST_F(RegionStageMaps, BlocksKeepTextOfTheOtherDirectionOut) {
  constexpr u8 ACROSS = CELL_SPREAD | CELL_HTEXT, DOWN = CELL_SPREAD | CELL_VTEXT;
  // Only the first cell is cleared: its text runs across in a block of vertical text. The others
  // stay because they match the block, carry CELL_TEXT, run both ways or lie in no block.
  CellMap map = map_of({ACROSS, DOWN, ACROSS | CELL_TEXT, ACROSS | DOWN, ACROSS});
  const CellMap blocks = map_of({CELL_VTEXT, CELL_VTEXT, CELL_VTEXT, CELL_VTEXT, 0});
  apply_block_map(map, blocks);
  EXPECT_EQ(map, map_of({0, DOWN, ACROSS | CELL_TEXT, ACROSS | DOWN, ACROSS}));
}

TEST_F(RegionStageMaps, ThePagesNoiseComesIn) {
  CellMap page(8, 4);  // ends within the region's map
  page.row(3)[6] = CELL_NOISE;
  page.row(3)[7] = CELL_GRAPHIC;
  CellMap map = map_of({CELL_TEXT, CELL_TEXT | CELL_MAYBE, CELL_TEXT, CELL_TEXT, CELL_TEXT});
  project_enclosing_map(map, page);
  // Column 6 of the page is cell 1 of the map: noise there replaces text by graphic and keeps
  // CELL_MAYBE. Graphic in column 7 leaves cell 2 alone, and the last two cells given lie beyond
  // the page.
  EXPECT_EQ(map, map_of({CELL_TEXT, CELL_MAYBE | CELL_GRAPHIC, CELL_TEXT, CELL_TEXT, CELL_TEXT}));

  CImage noise;
  noise.Create(7, 9, 8);
  noise.row(3)[5] = 4;
  noise.row(3)[6] = 1;
  map = map_of({CELL_VTEXT, 0, CELL_VTEXT, CELL_VTEXT});
  noise_map_to_cells(map, noise, 8);
  // Column 5 marks cell 0 and keeps its text. The value 1 over the empty cell 1 adds nothing, and
  // cells 2 and 3 lie beyond the seven columns of the image.
  EXPECT_EQ(map, map_of({CELL_VTEXT | CELL_NOISE, 0, CELL_VTEXT, CELL_VTEXT}));
}

}  // namespace
}  // namespace zenk
