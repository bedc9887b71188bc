/*
 * Lays out a row of 24 letters with a wider gap after the twelfth and checks where
 * `find_column_step` cuts it. A cut at 12 is expected when the feet jump at that gap. When they
 * are level, lean or bend smoothly, or when just a word is raised, the answer must be 0, for no
 * cut.
 */
#include "Engine/blocking/lines/column_steps.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace zenk {
namespace {

TEST(ColumnSteps, AreToldFromSlopesAndBends) {
  constexpr i32 LETTERS = 12, HEIGHT = 20;  // of each column, in pixels
  struct Case {
    const char* name;
    f64 (*foot)(i32 x);
    i32 gap;
    i32 cut;
  };
  const Case cases[] = {
      {"level", [](i32) { return 0.0; }, 100, 0},
      {"leaning", [](i32 x) { return 0.05 * x; }, 100, 0},
      {"bent at the fold of a book", [](i32 x) { return 40 * std::exp(-x / 300.0); }, 100, 0},
      {"centred cells", [](i32 x) { return x > 350 ? 16.0 : 0; }, 100, LETTERS},
      {"centred cells on a leaning page", [](i32 x) { return 0.03 * x - (x > 350 ? 12 : 0); }, 100, LETTERS},
      {"a label close to the text beside it", [](i32 x) { return x > 320 ? 14.0 : 0; }, 20, LETTERS},
      {"a raised word", [](i32 x) { return x > 350 ? -16.0 : 0; }, 12, 0},
  };
  for (const Case& c : cases) {
    std::vector<I2BOX> letters;
    for (i32 i = 0; i < 2 * LETTERS; ++i) {
      // Some letters descend, so the bottom of a box is not always its foot. With a gap of 12,
      // letter 13 (from 0) starts at x 350 and still stands low, so the raised word begins at
      // letter 14 and not at the gap.
      const i32 x = 26 * i + (i >= LETTERS ? c.gap : 0), descends = i % 5 == 3 ? 6 : 0;
      const i32 foot = 200 + static_cast<i32>(std::lround(c.foot(x)));
      letters.push_back({x, foot - HEIGHT, x + 20, foot + descends});
    }
    EXPECT_EQ(find_column_step(letters, HEIGHT), c.cut) << c.name;
  }
}

}  // namespace
}  // namespace zenk
