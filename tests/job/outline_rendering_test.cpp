/*
 * Draws traced outlines back into bitmaps and checks that the outlines' marks decide what gets
 * drawn. A bitmap is traced into a tree, some outlines are marked as lines or clumps, and a
 * renderer then adds ink to a second bitmap that has to start empty. The small drawn picture has
 * parts with different pixel counts, so the total ink tells which parts were drawn. The last test
 * needs no pixels: it checks the order that the zones of a page give to its blocks.
 */
#include "Orvel/services/outline_rendering.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/region.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

TEST(OutlineRendering, LinesAndTheRestMakeTheImageAgain) {
  for (u32 seed = 1; seed <= 20; ++seed) {
    std::mt19937 random(seed);
    const PIXELS bitmap = draw_noise(150, 90, 3 + static_cast<i32>(seed) % 5, 55, seed);
    const TRACED traced(bitmap);
    for (POLY_STEP* outline : traced.outlines) {
      // Outlines with negative area are passed over here; the holes get their mark from the
      // outline they belong to. The random draw leaves about a third of the rest marked.
      if (outline->area < 0 || random() % 3) continue;
      poly_set_flag(*outline, POLY_PART_OF_LINE);
      // A hole needs the same mark as its outline, since the line as a whole has to leave the
      // first drawing and return in the second.
      for (POLY_BASE* hole : outline->children) poly_set_flag(*hole, POLY_PART_OF_LINE);
    }
    PIXELS drawn = empty_bitmap(150, 90);
    render_tree_without_lines(traced.list, drawn);
    // Proves that marked lines really were left out; without it the final comparison could pass
    // although nothing had been separated.
    EXPECT_NE(rows_of(drawn), rows_of(bitmap));
    add_line_objects(traced.list, drawn);
    EXPECT_EQ(rows_of(drawn), rows_of(bitmap));
  }
}

// A frame around a ring with a dot, and a bar.
const std::vector<std::string> FRAMED = {
    "###########....",  //
    "#.........#.###",  //
    "#.#####...#.###",  //
    "#.#...#...#....",  //
    "#.#.#.#...#....",  //
    "#.#...#...#....",  //
    "#.#####...#....",  //
    "#.........#....",  //
    "###########....",  //
};
enum OUTLINE { FRAME, IN_FRAME, RING, IN_RING, DOT, BAR };

struct Framed : testing::Test {
  // Members are built in this order, and `traced` reads `bitmap`, so the bitmap has to stay first.
  PIXELS bitmap = bitmap_of(FRAMED);
  TRACED traced{bitmap};
  PIXELS drawn = empty_bitmap(15, 9);

  POLY_STEP& operator[](OUTLINE which) {
    // The entries follow the order of OUTLINE, with right and bottom exclusive: the frame covers
    // columns 0 to 10 and rows 0 to 8. A change to FRAMED needs the same change here, because
    // outlines are found by their exact box.
    constexpr I2BOX BOXES[] = {{0, 0, 11, 9}, {1, 1, 10, 8}, {2, 2, 7, 7}, {3, 3, 6, 6}, {4, 4, 5, 5}, {12, 1, 15, 3}};
    return **std::ranges::find_if(traced.outlines, [&](const POLY_STEP* o) { return o->box == BOXES[which]; });
  }
  int ink() {
    int count = 0;
    for (const std::string& row : rows_of(drawn)) count += static_cast<int>(std::ranges::count(row, '#'));
    return count;
  }
};

// Counted from FRAMED: the frame is two rows of 11 and seven rows of 2, so 36; the ring is two
// rows of 5 and three of 2, so 16; the bar is two rows of 3.
constexpr int FRAME_INK = 36, RING_INK = 16, DOT_INK = 1, BAR_INK = 6;

TEST_F(Framed, ObjectsAreChosenByTheirMarks) {
  poly_set_flag((*this)[FRAME], POLY_PART_OF_LINE);
  poly_set_flag((*this)[RING], POLY_CLUMP);
  render_clump_objects(traced.list, drawn);
  EXPECT_EQ(ink(), RING_INK + DOT_INK);

  POLY_BASE* objects[] = {&(*this)[FRAME], &(*this)[BAR]};
  drawn = empty_bitmap(15, 9);
  render_selector_objects(objects, drawn);
  // The frame is a line and the bar has no mark, so neither appears, yet the ring and dot are
  // reached through the frame: 16 + 1 = 17.
  EXPECT_EQ(ink(), RING_INK + DOT_INK);
  add_selector_line_objects(objects, drawn);
  // The lines are added to the drawing that is already there, giving 36 + 17 = 53.
  EXPECT_EQ(ink(), FRAME_INK + RING_INK + DOT_INK);

  drawn = empty_bitmap(15, 9);
  render_objects_with_holes(objects, drawn);
  // Here marks play no part: both given objects are drawn, 36 + 6 = 42, and the frame's hole stays
  // empty, without ring or dot.
  EXPECT_EQ(ink(), FRAME_INK + BAR_INK);
}

TEST_F(Framed, PagesShowWhatLiesInTheirZones) {
  poly_set_flag((*this)[FRAME], POLY_PART_OF_LINE);
  poly_set_flag((*this)[RING], POLY_CLUMP);
  CPage page;
  zconv_render_blocks({}, traced.list, page, drawn);
  EXPECT_EQ(ink(), 0);

  const auto add_zone = [&page](i32 type, const tagRECT& rect, POLY_BASE* region) {
    CZone zone;
    zone.type = type;
    zone.AddRect(rect.left, rect.top, rect.right, rect.bottom);
    zone.region = region;
    // The assertion leaves only this lambda when it fails, not the test that calls it.
    ASSERT_TRUE(page.InsertOCRZone(page.OCRZoneCount(), zone));
  };
  page.Attach(IMAGE_OCR, new CImage);
  page.GetImage(IMAGE_OCR)->Create(15, 9, 1);
  add_zone(WT_GRAPHIC, {0, 0, 15, 9}, &traced.root);
  add_zone(WT_FLOW, {11, 0, 15, 9}, nullptr);
  add_zone(WT_FLOW, {0, 0, 11, 9}, &traced.root);
  zconv_render_blocks({}, traced.list, page, drawn);
  EXPECT_EQ(ink(), RING_INK + DOT_INK);
}

TEST(BlockOrder, FollowsTheZones) {
  POLY_LIST tree;
  POLY_REGN &a = region_from_rect({0, 0, 10, 10}, tree), &table = region_from_rect({0, 10, 10, 50}, tree),
            &b = region_from_rect({0, 50, 10, 60}, tree), &in_no_zone = region_from_rect({0, 60, 10, 70}, tree),
            &picture = region_from_rect({0, 70, 10, 80}, tree);
  POLY_LIST cells;
  POLY_REGN &first = region_from_rect({0, 10, 5, 50}, cells), &second = region_from_rect({5, 10, 10, 50}, cells);
  poly_add_children(table, cells);

  CPage page;
  page.Attach(IMAGE_OCR, new CImage);
  page.GetImage(IMAGE_OCR)->Create(100, 100, 1);
  const std::pair<i32, POLY_BASE*> zones[] = {{WT_FLOW, &b}, {WT_TABLE, &table}, {WT_FLOW, &a}, {WT_GRAPHIC, &picture}};
  for (const auto& [type, region] : zones) {
    CZone zone;
    zone.type = type;
    // All zones get the same rectangle, so the expected order can come only from the order of the
    // zones and their regions.
    zone.AddRect(0, 0, 10, 10);
    zone.region = region;
    ASSERT_TRUE(page.InsertOCRZone(page.OCRZoneCount(), zone));
  }
  std::vector<POLY_REGN*> blocks{&a, &first, &in_no_zone, &second, &b};
  order_blocks_by_zones(page, blocks);
  // The table is not among the blocks itself; its cells stand at its place, in their own order.
  // The block without a zone is dropped.
  EXPECT_EQ(blocks, (std::vector<POLY_REGN*>{&b, &first, &second, &a}));
  EXPECT_EQ(page.OCRZone(1).region, &table);
  // The picture's region is not among the blocks, so its zone loses the region, while the table
  // zone keeps its own because its cells are there.
  EXPECT_EQ(page.OCRZone(3).region, nullptr);
}

}  // namespace
}  // namespace zenk
