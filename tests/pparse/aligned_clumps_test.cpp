/*
 * Builds small lists of outlines and checks whether find_aligned_clumps flags an outline as a
 * clump because flagged ones stand in a row or column with it. A helper puts the clumps and one
 * unflagged candidate into a list, runs the search and reads the candidate's flag back. The tests
 * vary its position, the gaps around it, the number of its parts and the colour of a region that
 * holds it.
 */
#include "Engine/pparse/clumps/aligned_clumps.h"

#include <gtest/gtest.h>

#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/records/decomp_flags.h"

namespace zenk {
namespace {

POLY_STEP* outline_in(const I2BOX& box, bool is_clump) {
  auto* outline = new POLY_STEP;
  outline->box = box;
  // A box of 100 x 100 pixels gets an area of 3333 and 500 edge steps, and twice the area over the
  // steps gives the 13 pixels.
  outline->area = box.width() * box.height() / 3;  // of ink, in strokes 13 pixels wide
  outline->count = box.width() * box.height() / 20;
  poly_set_flag(*outline, POLY_CLUMP, is_clump);
  return outline;
}

// Whether an outline in that box counts as a character beside the clumps.
bool is_aligned(const I2BOX& box, const std::vector<I2BOX>& clumps, i32 parts = 0,
                u32 flags = DECOMP_VERTICAL & ~DECOMP_EAST_ASIAN) {
  POLY_LIST nodes;
  for (const I2BOX& clump : clumps) nodes.append_at_end(outline_in(clump, true));
  POLY_BASE* candidate = outline_in(box, false);
  // The parts share one 6 x 6 box in the corner, so the runs with 11 and 12 of them differ in
  // nothing but the count.
  for (i32 i = 0; i < parts; ++i) {
    auto* part = new POLY_STEP;
    part->box = {box.x0, box.y0, box.x0 + 6, box.y0 + 6};
    candidate->children.append_at_end(part);
  }
  nodes.append_at_end(candidate);
  POLY_BASE* const containers[] = {candidate};
  find_aligned_clumps(nodes, 300, containers, flags);
  return poly_test_flag(*candidate, POLY_CLUMP);
}

// Boxes of 100 x 100 pixels, so far apart.
std::vector<I2BOX> row_at(std::initializer_list<i32> lefts, i32 top = 0) {
  std::vector<I2BOX> boxes;
  for (const i32 left : lefts) boxes.push_back({left, top, left + 100, top + 100});
  return boxes;
}
// Swapping x and y mirrors a row into a column that runs down from the top, so the limits on
// height then apply to width.
I2BOX turned(const I2BOX& box) { return {box.y0, box.x0, box.y1, box.x1}; }

// The limits are exact: a shift of 16 in a height of 100 passes and 17 does not. The gap from 340
// to 540 is 200, twice the height, while one to 541 leaves just the two clumps on the left. In the
// last case neither half is as high as the candidate, but 0 to 40 and 50 to 100 together span its
// 0 to 100.
TEST(AlignedClumps, CharactersStandInRowsAndColumns) {
  const struct {
    const char* name;
    std::vector<I2BOX> clumps;
    I2BOX box;
    bool aligned;
  } cases[] = {
      {"two on each side", row_at({0, 120, 360, 480}), {240, 0, 340, 100}, true},
      {"a little off", row_at({0, 120, 360, 480}), {240, 16, 340, 116}, true},
      {"too low", row_at({0, 120, 360, 480}), {240, 17, 340, 117}, false},
      {"one is missing", row_at({120, 360}), {240, 0, 340, 100}, false},
      {"a gap of twice its height", row_at({0, 120, 540}), {240, 0, 340, 100}, true},
      {"a wider gap ends the row", row_at({0, 120, 541, 661}), {240, 0, 340, 100}, false},
      {"parts above one another are one",
       {{0, 0, 100, 40}, {0, 50, 100, 100}, {120, 0, 220, 40}, {120, 50, 220, 100}},
       {240, 0, 340, 100},
       true},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(is_aligned(c.box, c.clumps), c.aligned) << c.name;
    std::vector<I2BOX> column;
    for (const I2BOX& box : c.clumps) column.push_back(turned(box));
    EXPECT_EQ(is_aligned(turned(c.box), column), c.aligned) << c.name << ", in a column";
  }
}

TEST(AlignedClumps, EastAsianCharactersMayHaveManyParts) {
  const std::vector<I2BOX> row = row_at({0, 120, 360, 480});
  EXPECT_TRUE(is_aligned({240, 0, 340, 100}, row, 11));
  EXPECT_FALSE(is_aligned({240, 0, 340, 100}, row, 12));
  // DECOMP_VERTICAL includes the East Asian bit that the default argument masks out, and with it
  // 12 parts are not too many.
  EXPECT_TRUE(is_aligned({240, 0, 340, 100}, row, 12, DECOMP_VERTICAL));
}

TEST(AlignedClumps, SmallColourRegionsFrameACharacter) {
  for (const bool has_colour : {true, false}) {
    POLY_LIST nodes;
    for (const I2BOX& clump : row_at({0, 120, 360, 480})) nodes.append_at_end(outline_in(clump, true));
    auto* region = new POLY_REGN;
    poly_set_flag(*region, POLY_COLOR, has_colour);
    POLY_BASE* character = outline_in({240, 0, 340, 100}, false);
    poly_add_child(*region, character);
    poly_add_child(*region, outline_in({300, 40, 310, 50}, false));
    nodes.append_at_end(region);
    POLY_BASE* const containers[] = {region};
    find_aligned_clumps(nodes, 300, containers, DECOMP_VERTICAL);
    // The character stands in the same row both times, so the colour flag of its region alone
    // decides; region and character are flagged together or not at all.
    EXPECT_EQ(poly_test_flag(*character, POLY_CLUMP), has_colour);
    EXPECT_EQ(poly_test_flag(*region, POLY_CLUMP), has_colour);
  }
}

}  // namespace
}  // namespace zenk
