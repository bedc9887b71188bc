// What the letters of a page tell of how it lies.
#include "host/scan/text_lay.h"

#include <gtest/gtest.h>

#include <cmath>

namespace zenk {
namespace {

// Rows of boxes that sink towards the middle of the page.
CImage page_of_boxes(bool are_letters) {
  constexpr i32 WIDTH = 2400, HEIGHT = 1200, SIZE = 24;
  constexpr f64 SINK = 30;
  CImage page;
  page.Create(WIDTH, HEIGHT, 300, 300, 1);
  for (i32 row = 100; row < HEIGHT - 100; row += 60)
    for (i32 x = 200, i = 0; x < WIDTH - 200; ++i) {
      const i32 width = are_letters ? 10 + 7 * (i % 4) : SIZE;
      const i32 y = row + static_cast<i32>(std::lround(SINK * std::sin(M_PI * x / WIDTH)));
      const tagRECT box{x, y, x + width, y + SIZE};
      page.SetRect(&box);
      x += width + 10;
    }
  return page;
}

TEST(TextLayTest, LinesBendAndRowsOfDotsDoNot) {
  const TEXT_BEND bend = TEXT_LAY(page_of_boxes(true), 300).bend(0);
  ASSERT_FALSE(bend.empty());
  EXPECT_GT(std::abs(bend.sink_at(1200, 600) - bend.sink_at(200, 600)), 10);
  EXPECT_TRUE(TEXT_LAY(page_of_boxes(false), 300).bend(0).empty());
}

// In "kg" one letter hangs below the other, at the same place of each row.
TEST(TextLayTest, LevelRowsThatRepeatAWordDoNotBend) {
  CImage page;
  page.Create(2400, 2400, 300, 300, 1);
  for (i32 row = 100; row < 2300; row += 50)
    for (const i32 x : {300, 900, 1500, 2100})
      for (const i32 i : {0, 1}) {
        const tagRECT letter{x + 30 * i, row + 6 * i, x + 30 * i + 20, row + 6 * i + 30};
        page.SetRect(&letter);
      }
  EXPECT_TRUE(TEXT_LAY(page, 300).bend(0).empty());
}

// A slide may have no other text. The dots that such a ground was printed with leave crumbs along its edges.
TEST(TextLayTest, LettersOnDarkGroundsCount) {
  const CImage page = page_of_boxes(true);
  CImage dark = page;
  dark.InvertRect(nullptr);
  for (i32 y = 0; y < dark.height; y += 8) {
    const tagRECT gap{0, y, 3, y + 4};
    dark.ClearRect(&gap);
  }
  EXPECT_EQ(TEXT_LAY(dark, 300).letters(), TEXT_LAY(page, 300).letters());
}

// The dots of a printed photograph stand closer to what is above them than to what is beside them, on half of all
// screens.
TEST(TextLayTest, DotsOfAScreenTellNothingOfTheLines) {
  CImage page = page_of_boxes(true);
  for (i32 y = 100; y < 1100; y += 5)
    for (i32 x = 1300; x < 2300; x += 6) {
      const tagRECT dot{x, y, x + 3, y + 3}, gap{x, y, x + 6, y + 5};
      page.ClearRect(&gap), page.SetRect(&dot);
    }
  EXPECT_LT(TEXT_LAY(page, 300).lines_run_down(), -5);
}

}  // namespace
}  // namespace zenk
