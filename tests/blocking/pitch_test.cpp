// Text of fixed pitch: its cells, and what the reference boxes of a known page say about it.
#include <gtest/gtest.h>

#include "Core/ocrclass/places/box_grid.h"
#include "Engine/blocking/pitch/pitch_decision.h"
#include "Engine/blocking/pitch/pitch_evidence.h"
#include "Engine/blocking/records/line_blocking.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

// The clumps from 34 to 40 and from 44 to 50 are the pieces of one letter, and no cut may fall
// between them. The first cuts lie in the middle of the gaps: 30 between 26 and 34, 54 between 50
// and 58. The next is one pitch of 24 further on, at 78, and the empty cell ends at 100, just
// before the last letter.
TEST(CellCuts, KeepTheRestsOfABrokenLetterTogether) {
  BOXED_CLUMPS text({{10, 10, 26, 30}, {34, 10, 40, 30}, {44, 18, 50, 30}, {58, 10, 74, 30}, {102, 10, 122, 30}});
  LINE_REC record;
  BK_LINE line(record);
  line.mean_height = 20;
  line.clumps.append_list(text.region.clumps);
  make_cell_cuts(line, 24);
  std::vector<i32> cuts;
  for (const PITCH_CUT& cut : line.cell_cuts) cuts.push_back(cut.position);
  EXPECT_EQ(cuts, (std::vector<i32>{30, 54, 78, 100}));
}

// "who": the arm of the "w" reaches over the "h".
TEST(CellCuts, LieBetweenLettersThatReachOverEachOther) {
  BOXED_CLUMPS text({{888, 10, 920, 34}, {918, 2, 945, 34}, {950, 10, 973, 34}});
  LINE_REC record;
  BK_LINE line(record);
  line.mean_height = 28;
  line.clumps.append_list(text.region.clumps);
  make_cell_cuts(line, 31);
  ASSERT_EQ(line.cell_cuts.size(), 2u);
  // The letters share the columns from 918 to 920, so there is no gap to halve, and the cut goes
  // to the right end of the "w".
  EXPECT_EQ(line.cell_cuts[0].position, 920);
  EXPECT_EQ(line.cell_cuts[0].kind, CUT_AT_CLUMP_END);
}

TEST(ReferencePitch, CountsTheBoxesInsideTheRegion) {
  constexpr u16 FIXED = 0x400;
  const BOXED_CLUMPS text({}, 400, 100);
  // The grid is global, so it is freed after each question; otherwise the last check below would
  // still find one. The boxes are passed by pointer and outlive the grid.
  const auto verdict = [&](const std::vector<XY_BOX>& boxes, i32& pitch) {
    std::vector<const XY_BOX*> objects;
    for (const XY_BOX& box : boxes) objects.push_back(&box);
    grid_build_global(objects);
    const i32 found = reference_pitch_verdict(text.region, pitch);
    grid_free_global();
    return found;
  };
  const auto box = [](u16 left, u16 properties, u16 gap = 0) {
    return XY_BOX{.left = left,
                  .right = static_cast<u16>(left + 15),
                  .top = 40,
                  .bottom = 60,
                  .code = 1,
                  .properties = properties,
                  .gap = gap};
  };
  i32 pitch = 0;
  // Boxes with the flag count upwards and those without it downwards, while one of each gives no
  // verdict. The box at 900 lies beyond the region, which is 400 wide, and does not count.
  EXPECT_EQ(verdict({box(20, FIXED, 24), box(44, FIXED, 25), box(900, 0)}, pitch), 2);
  EXPECT_EQ(pitch, 25);
  EXPECT_EQ(verdict({box(20, 0), box(44, 0), box(60, 0)}, pitch), -3);
  EXPECT_EQ(verdict({box(20, 0), box(44, FIXED, 24)}, pitch), NO_VERDICT);
  EXPECT_EQ(reference_pitch_verdict(text.region, pitch), NO_VERDICT);  // no page is known
}

}  // namespace
}  // namespace zenk
