/*
 * Turns rows of letter boxes into clumps and checks which lines and blocks they form. Some tests
 * call compute_block_map, which does the whole work and gives the clumps back to the region.
 * Others go step by step to look in between: make_clump_chars takes the clumps out of the region,
 * build_lines makes lines, create_blocks makes blocks, and trim_block_margins cuts off dirt, in
 * that order.
 */
#include <gtest/gtest.h>

#include "Engine/pparse/text_lines/block_building.h"
#include "Engine/pparse/text_lines/block_map.h"
#include "Engine/pparse/text_lines/block_passes.h"
#include "Engine/pparse/text_lines/line_building.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

// Letters of 16 x 24 pixels side by side, 4 pixels apart.
void add_row(std::vector<I2BOX>& boxes, i32 left, i32 top, i32 letters) {
  // A row ends 4 pixels before the next letter would start: 20 letters from 100 reach to 496.
  for (i32 i = 0; i < letters; ++i) boxes.push_back({left + 20 * i, top, left + 20 * i + 16, top + 24});
}
void add_paragraph(std::vector<I2BOX>& boxes, i32 left, i32 top, const std::vector<i32>& rows) {
  for (const i32 letters : rows) {
    add_row(boxes, left, top, letters);
    // Rows are 24 high with 12 between them, so four rows from 100 end at 100 + 3 * 36 + 24 = 232.
    top += 36;
  }
}
std::vector<I2BOX> paragraph(i32 left, i32 top, const std::vector<i32>& rows) {
  std::vector<I2BOX> boxes;
  add_paragraph(boxes, left, top, rows);
  return boxes;
}
std::vector<I2BOX> operator+(std::vector<I2BOX> a, const std::vector<I2BOX>& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

// Marks all clumps as text from the start; a test that needs something else changes single clumps
// afterwards.
struct TextClumps : BOXED_CLUMPS {
  explicit TextClumps(const std::vector<I2BOX>& boxes) : BOXED_CLUMPS(boxes, 2000, 2000) {
    for (CLUMP* clump : clumps) {
      clump_set_aux(*clump, CELL_TEXT);
      clump->quarter_height = 6;
    }
  }
};

struct BlockCase {
  const char* name;
  std::vector<I2BOX> letters;
  std::vector<std::pair<I2BOX, i32>> blocks;  // with their lines
};

TEST(TextBlocks, GatherWhatBelongsTogether) {
  // Blocks split at a gap of 64 pixels between columns and at 68 between rows, where the rows
  // inside a block are 12 apart. In the heading, gaps of 60 between words do not split, since its
  // letters are 60 wide and 80 high.
  const BlockCase cases[] = {
      {"paragraph with a short last line", paragraph(100, 100, {20, 20, 20, 5}), {{{100, 100, 496, 232}, 4}}},
      {"two columns",
       paragraph(100, 100, {20, 20, 20}) + paragraph(560, 104, {20, 20, 20}),
       {{{100, 100, 496, 196}, 3}, {{560, 104, 956, 200}, 3}}},
      {"larger gap",
       paragraph(100, 100, {20, 20, 20, 20}) + paragraph(100, 300, {20, 20, 20, 20}),
       {{{100, 100, 496, 232}, 4}, {{100, 300, 496, 432}, 4}}},
      {"heading of three words",
       {{100, 100, 160, 180}, {170, 100, 230, 180}, {290, 101, 350, 181}, {360, 100, 420, 180}, {480, 100, 540, 180}},
       {{{100, 100, 540, 181}, 1}}},
  };
  for (const BlockCase& c : cases) {
    TextClumps page(c.letters);
    std::vector<std::pair<I2BOX, i32>> blocks;
    // The blocks are copied inside the callback, while the set is at hand. The second set is not
    // looked at, as these letters are not marked vertical.
    compute_block_map(page.region.clumps, {.on_blocks = [&](const CL_SET& set, const CL_SET&) {
                        for (const auto& block : set.blocks) blocks.emplace_back(block->box, block->line_total());
                      }});
    EXPECT_EQ(blocks, c.blocks) << c.name;
    // The clumps must be back in the region, as many as before.
    EXPECT_EQ(page.region.clumps.size(), static_cast<i32>(c.letters.size())) << c.name;
  }
}

// Vertical text is the same page with rows and columns exchanged.
TEST(TextBlocks, AreTheSameInBothDirections) {
  std::vector<I2BOX> boxes = paragraph(100, 100, {20, 20, 20, 5}) + paragraph(700, 100, {20, 12, 20});
  CellMap maps[2];
  // The upright page has to come first: the boxes are exchanged in place, so the second round
  // works on what the first one used.
  for (const bool vertical : {false, true}) {
    if (vertical)
      for (I2BOX& box : boxes) box = transpose_box(box);
    TextClumps page(boxes);
    for (CLUMP* clump : page.clumps) clump_set_flags(*clump, CLUMP::VERTICAL, vertical);
    CellMap& map = maps[vertical];
    map = CellMap(200, 200);
    compute_block_map(page.region.clumps, {.map = &map});
  }
  // Only filled or empty is compared, with x and y exchanged, because the two directions write
  // different values into the map.
  for (i32 y = 0; y < 200; ++y)
    for (i32 x = 0; x < 200; ++x) ASSERT_EQ(maps[0].at(x, y) != 0, maps[1].at(y, x) != 0) << x << " " << y;
  EXPECT_EQ(maps[0].at(13, 13), CELL_HTEXT);
  EXPECT_EQ(maps[1].at(13, 13), CELL_VTEXT);
  EXPECT_EQ(maps[0].at(75, 13), 0);  // between the blocks
}

TEST(TextBlocks, TooFewCharactersMakeNone) {
  TextClumps page(paragraph(100, 100, {4}));
  // Leaves three text clumps, too few for a block. The callback is then not called, the map stays
  // at 0, and the fourth clump must not get lost either.
  clump_set_aux(*page.clumps[0], CELL_GRAPHIC);  // not text
  CellMap map(10, 10);
  bool called = false;
  compute_block_map(page.region.clumps, {.map = &map, .on_blocks = [&](auto&, auto&) { called = true; }});
  EXPECT_FALSE(called);
  EXPECT_EQ(std::ranges::count(map.cells(), 0), 100);
  EXPECT_EQ(page.region.clumps.size(), 4);
}

TEST(TextBlocks, DirtInTheMarginEnds) {
  for (const bool left : {true, false}) {
    std::vector<I2BOX> boxes = paragraph(200, 100, std::vector<i32>(10, 20));
    // Specks 10 pixels wide beside a block that spans 200 to 596, at a distance of 18 on the left
    // or 16 on the right. With the speck the block is 596 - 172 = 424 or 622 - 200 = 422 wide;
    // after trimming it is back at 396.
    boxes.push_back(left ? I2BOX(172, 100, 182, 124) : I2BOX(612, 100, 622, 124));
    TextClumps page(boxes);
    // Taken before the clump goes into the set, so that the outline can still be checked after the
    // speck has been cut off.
    const POLY_STEP& outline = *page.clumps.back()->outlines.front();
    CL_SET set, turned;
    set.page_parse = set.boxes_as_baselines = true;
    make_clump_chars(page.region.clumps, set, turned);
    build_lines(set);
    create_blocks(set);
    ASSERT_EQ(set.block_count(), 1);
    EXPECT_EQ(set.block(0).box.width(), left ? 424 : 422);
    trim_block_margins(set);
    EXPECT_EQ(set.block(0).box, I2BOX(200, 100, 596, 448));
    // What follows a line may be text.
    EXPECT_EQ(poly_test_flag(outline, POLY_CLUMP), !left);
  }
}

// A character that both directions claim goes to the larger one, and comes back as one clump.
TEST(TextBlocks, CharactersOfBothDirectionsAreSettled) {
  // Eleven clumps go in, and the small one is marked vertical. The letter takes over its outline,
  // which leaves ten clumps, one of them with two outlines.
  std::vector<I2BOX> boxes = paragraph(100, 100, {10});
  boxes.push_back({102, 104, 110, 116});  // inside the first letter
  TextClumps page(boxes);
  clump_set_flags(*page.clumps.back(), CLUMP::VERTICAL);
  CLUMP* letter = page.clumps.front();
  compute_block_map(page.region.clumps, {});
  EXPECT_EQ(page.region.clumps.size(), 10);
  EXPECT_EQ(letter->outlines.size(), 2u);
  EXPECT_FALSE(clump_test_flags(*letter, CLUMP::VERTICAL));
}

struct LineCase {
  const char* name;
  I2BOX box;  // comes after a row of letters on rows 100 to 124 that ends at 296
  i32 lines;
};

TEST(TextLines, TakeWhatStandsInTheirRows) {
  // Distances count from 296: 4 and 15 pixels still join, 34 does not. The box on rows 111 to 135
  // shares 13 of its 24 rows with the line, yet neither its top nor its foot matches, so it starts
  // a line of its own.
  const LineCase cases[] = {
      {"next letter", {300, 100, 316, 124}, 1},
      {"small letter on the same foot", {300, 108, 316, 124}, 1},
      {"as far away as a word", {311, 100, 327, 124}, 1},
      {"too far away", {330, 100, 346, 124}, 2},
      {"half in the row, but aligned with nothing", {300, 111, 316, 135}, 2},
      {"next row", {300, 136, 316, 160}, 2},
  };
  for (const LineCase& c : cases) {
    std::vector<I2BOX> boxes = paragraph(100, 100, {10});
    boxes.push_back(c.box);
    TextClumps page(boxes);
    CL_SET set, turned;
    set.page_parse = set.boxes_as_baselines = true;
    make_clump_chars(page.region.clumps, set, turned);
    build_lines(set);
    EXPECT_EQ(set.line_count(), c.lines) << c.name;
    // The clumps have moved into the characters of the set, so nothing stays behind in the region.
    EXPECT_TRUE(page.region.clumps.empty());
  }
}

}  // namespace
}  // namespace zenk
