#include "host/scan/dust.h"

#include <gtest/gtest.h>

#include <random>

#include "host/image/ink_labels.h"

namespace zenk {
namespace {

constexpr i32 LETTERS = 20 * 30, DOTS = 20;

// Rows of strokes, each row with a full stop of 5 x 5 pixels behind it, and specks of up to 2 pixels between them.
CImage page(i32 specks) {
  CImage bw;
  EXPECT_TRUE(bw.Create(1000, 1000, 300, 300, 1));
  const auto fill = [&bw](i32 x, i32 y, i32 width, i32 height) {
    for (i32 i = 0; i < width * height; ++i) {
      const i32 column = x + i % width;
      bw.row(y + i / width)[column / 8] |= static_cast<u8>(0x80 >> column % 8);
    }
  };
  for (i32 y = 0; y < 1000; y += 50) {
    for (i32 x = 0; x < 900; x += 30) fill(x, y, 6, 25);
    fill(920, y + 20, 5, 5);
  }
  std::mt19937 random(5);
  for (i32 i = 0; i < specks; ++i)
    fill(static_cast<i32>(random() % 900), static_cast<i32>(random() % 20) * 50 + 28 + static_cast<i32>(random() % 18),
         1 + (random() % 3 == 0), 1 + (random() % 3 == 0));
  return bw;
}

TEST(Dust, GoesWhereItOutnumbersThePrint) {
  struct Row {
    i32 specks;
    bool surely, goes;
  };
  for (const Row& row : {Row{2000, false, true}, {50, false, false}, {50, true, true}}) {
    CImage bw = page(row.specks);
    const auto before = INK_LABELS(bw).boxes().size();
    ASSERT_TRUE(remove_dust(bw, 3, row.surely, nullptr));
    const auto left = INK_LABELS(bw).boxes().size();
    if (row.goes)
      EXPECT_NEAR(static_cast<f64>(left), LETTERS + DOTS, 0.1 * LETTERS) << row.specks;
    else
      EXPECT_EQ(left, before);
  }
}

// The dots of a tint pass for pepper, and the full stops of small print are no larger than specks.
TEST(Dust, FullStopsStayWhereThereIsLittleElse) {
  CImage bw = page(50);
  ASSERT_TRUE(remove_dust(bw, 5, true, nullptr));
  EXPECT_GE(INK_LABELS(bw).boxes().size(), std::size_t{LETTERS + DOTS});
}

}  // namespace
}  // namespace zenk
