/*
 * Draws thin lines on pages of letters and checks what remove_scratches takes away. A slanting
 * line across the letters must go, while a level one and the rules of a table must stay. The first
 * test judges by the width of connected pieces, the second by comparing the image byte for byte.
 */
#include "host/scan/scratches.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "drawn/drawn_page.h"
#include "host/image/ink_labels.h"

namespace zenk {
namespace {

// Rows of letters that look like an "n". Through them runs a thin line, which falls so many pixels for each 100.
CImage page(i32 fall) {
  CImage bw;
  EXPECT_TRUE(bw.Create(900, 600, 300, 300, 1));
  for (i32 y = 0; y < 600; ++y)
    for (i32 x = 0; x < 900; ++x) {
      const i32 column = x % 40, row = y % 50;
      const bool is_letter = row < 25 && column < 22 && (row < 5 || column < 5 || column >= 17);
      // The line is one row thick. With a fall of 60 it drops from row 35 to 454 and crosses
      // letters; with 0 it stays on row 35, in the gap between two rows of letters.
      const bool is_line = x >= 100 && x < 800 && std::abs(y - 35 - (x - 100) * fall / 100) < 1;
      if (is_letter || is_line) bw.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
    }
  return bw;
}

TEST(Scratches, LeaveTheLettersThatTheyRunThrough) {
  const auto large = [](const CImage& bw) {
    // A letter is 22 pixels wide and stands apart from the next, so only something with the long
    // line in it can exceed 100.
    return std::ranges::count_if(INK_LABELS(bw).boxes(), [](const tagRECT& box) { return box.width() > 100; });
  };
  CImage scratched = page(60), ruled = page(0);
  ASSERT_EQ(large(scratched), 1);
  ASSERT_EQ(large(ruled), 1);
  ASSERT_TRUE(remove_scratches(scratched, 300) && remove_scratches(ruled, 300));
  EXPECT_EQ(large(scratched), 0);
  // The same thin line is kept when it runs level, as a rule would.
  EXPECT_EQ(large(ruled), 1);
}

// Letters touch the thin rules around them, and all is one piece.
TEST(Scratches, AreNoGrid) {
  const std::vector<std::string> names{"Highbridge", "Thomas Whitby", "Oxley", "Quarry Hill", "Peter Jessop"};
  drawn::Page page;
  page.add(drawn::Table{.area = {50, 50, 400, 200},
                        .rows = std::vector(20, names),
                        .font = {.family = "Liberation Serif", .size = 8},
                        .stroke = {.width = 0.4},
                        .text_shift = 1.2});
  for (const f64 skew : {0.0, 0.4}) {
    const CImage bw = drawn::draw(page, {.dpi = 300, .skew = skew}).bw;
    CImage cleaned = bw;
    ASSERT_TRUE(remove_scratches(cleaned, 300));
    // The comparison takes in the whole stride, so the filling bytes after the last pixel must be
    // unchanged too.
    for (i32 y = 0; y < bw.height; ++y)
      ASSERT_TRUE(std::equal(bw.row(y), bw.row(y) + bw.stride, cleaned.row(y))) << skew << ' ' << y;
  }
}

}  // namespace
}  // namespace zenk
