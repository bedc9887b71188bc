/*
 * Checks outline_remove_spurs on outlines traced from hand-drawn pictures and from noise. A
 * picture is cleaned, drawn back through outline_xor_into_pixels and pixels_parity_fill, and
 * compared row by row. The noise test looks at the chain itself, which has to end where it starts
 * and must get clearly shorter if it changes.
 */
#include "Core/ocrclass/outlines/chain_cleaning.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/outlines/outline_drawing.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

TEST(ChainCleaning, TakesRoughnessOutOfPictures) {
  const struct {
    const char* what;
    std::vector<std::string> before, after;
  } cases[] = {
      {"bumps and dents go",
       {
           "..#...#...",
           "##########",
           "#########.",
           "##########",
           "##########",
           "#####.####",
       },
       {
           "..........",
           "##########",
           "##########",
           "##########",
           "##########",
           "##########",
       }},
      {"pixels at corners and small holes go, large ones stay",
       {
           "#.........#.",
           ".##########.",
           ".##.##..###.",
           ".#####..###.",
           ".##########.",
           ".#.#.#####.#",
       },
       {
           "............",
           ".##########.",
           ".#####..###.",
           ".#####..###.",
           ".##########.",
           ".##########.",
       }},
  };
  for (const auto& c : cases) {
    const TRACED traced(bitmap_of(c.before));
    // Cleans the first outline but draws the whole root, so a spot that is gone from the picture
    // belonged to that outline or its holes, even if it touched the rest at a corner.
    outline_remove_spurs(*traced.outlines.at(0));
    PIXELS drawn = empty_bitmap(static_cast<i32>(c.before[0].size()), static_cast<i32>(c.before.size()));
    outline_xor_into_pixels(traced.root, {0, 0}, drawn);
    pixels_parity_fill(drawn);
    EXPECT_EQ(rows_of(drawn), c.after) << c.what;
  }
}

// Their records go on naming them.
TEST(ChainCleaning, PiecesOfRulesStayInLetters) {
  const TRACED traced(bitmap_of({".##########.", ".###.######.", ".##########.", ".##########.", ".##########."}));
  POLY_STEP& letter = *traced.outlines.at(0);
  ASSERT_EQ(letter.children.size(), 1);
  // Without the flag a hole of one pixel goes, as the one at (3, 2) in the second picture above
  // does.
  poly_set_flag(*letter.children.front(), POLY_PART_OF_LINE);
  outline_remove_spurs(letter);
  EXPECT_EQ(letter.children.size(), 1);
}

TEST(ChainCleaning, ChainsStayClosed) {
  i32 cleaned = 0;
  for (u32 seed = 0; seed < 20; ++seed) {
    const TRACED traced(draw_noise(150, 150, 1 + seed % 5, 45, seed));
    for (POLY_BASE* node : traced.root.children) {
      POLY_STEP& outline = *as_outline(node);
      const i32 steps = outline.count;
      outline_remove_spurs(outline);
      I2COORD end = outline.start;
      for_each_step(outline, [&](i32, i32, int code) { end += step_vector(code); });
      EXPECT_EQ(end, outline.start);
      if (outline.count == steps) continue;
      ++cleaned;
      // An outline that changes has to lose more than a sixteenth of its steps, rounded down: of
      // 40 steps, more than 2.
      EXPECT_GT(steps - outline.count, steps / 16);
    }
  }
  EXPECT_GT(cleaned, 100);
}

}  // namespace
}  // namespace zenk
