// Lines out of clumps alone.
#include "Engine/blocking/grid/make_lines.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

void make_lines(BOXED_CLUMPS& text) {
  for (CLUMP* clump : text.clumps) clump->band_top = clump->box.y0, clump->band_bottom = clump->box.y1;
  text.region.type = TEXT_REGN;
  POLY_REGN* const regions[] = {&text.region};
  MakeLines(regions, 300);
}

TEST(MakeLines, FollowsTheSlopeOfThePage) {
  constexpr i32 LINES = 12, LETTERS = 60;
  for (const f64 slope : {0.0, 0.03, -0.03}) {
    std::vector<I2BOX> letters;
    for (i32 line = 0; line < LINES; ++line)
      for (i32 i = 0; i < LETTERS; ++i) {
        const i32 x = 100 + 26 * i, y = 200 + 44 * line + static_cast<i32>(slope * x);
        letters.push_back({x, y - (i % 4 ? 0 : 8), x + 20, y + 20});
      }
    BOXED_CLUMPS text(letters, 2000, 1000);
    make_lines(text);
    EXPECT_EQ(text.region.lines.size(), LINES) << slope;
    for (const LINE_REC* line : text.region.lines) EXPECT_EQ(blocking_of(*line).clumps.size(), LETTERS);
    EXPECT_NEAR(blocking_of(text.region)->skew, slope, 0.001);
  }
}

// The things of a price list: its prices stand so far off that the least slope puts them into other rows.
TEST(MakeLines, LettersThatHangBelowShortLinesMakeNoSlope) {
  constexpr i32 LETTERS = 15;
  std::vector<I2BOX> letters;
  for (i32 line = 0; line < 4; ++line)
    for (i32 i = 0; i < LETTERS; ++i) {
      const i32 x = 100 + 26 * i, y = 200 + 44 * line;
      letters.push_back({x, y, x + 20, y + (i + 4 < LETTERS ? 20 : 24)});
    }
  BOXED_CLUMPS text(letters, 2000, 1000);
  make_lines(text);
  EXPECT_NEAR(blocking_of(text.region)->skew, 0, 0.005);
}

TEST(MakeLines, KeepsColumnsApart) {
  std::vector<I2BOX> letters;
  for (const i32 left : {100, 800})
    for (i32 line = 0; line < 5; ++line)
      for (i32 i = 0; i < 20; ++i)
        letters.push_back({left + 26 * i, 200 + 44 * line, left + 20 + 26 * i, 220 + 44 * line});
  BOXED_CLUMPS text(letters, 2000, 1000);
  make_lines(text);
  EXPECT_EQ(text.region.lines.size(), 10);
}

// As in the fold of a thick book: the first letters of each line stand where the next one runs.
TEST(MakeLines, KeepsTheEndsOfBentLines) {
  constexpr i32 LINES = 8, LETTERS = 60;
  for (const bool at_right : {false, true}) {
    std::vector<I2BOX> letters;
    for (i32 line = 0; line < LINES; ++line)
      for (i32 i = 0; i < LETTERS; ++i) {
        const i32 x = 100 + 26 * i, from_fold = 26 * (at_right ? LETTERS - 1 - i : i);
        const i32 y = 200 + 44 * line + static_cast<i32>(50 * std::exp(-from_fold / 300.0));
        letters.push_back({x, y - (i % 4 ? 0 : 8), x + 20, y + 20});
      }
    BOXED_CLUMPS text(letters, 2000, 1000);
    make_lines(text);
    EXPECT_EQ(text.region.lines.size(), LINES);
    for (const LINE_REC* line : text.region.lines) EXPECT_EQ(blocking_of(*line).clumps.size(), LETTERS) << at_right;
  }
}

// With a look at all other lines for each one this would take minutes.
TEST(MakeLines, EndsSoonOnDirt) {
  std::mt19937 random(1);
  const auto any = [&random](u32 below) { return static_cast<i32>(random() % below); };
  std::vector<I2BOX> specks;
  for (int i = 0; i < 16000; ++i) {
    const i32 x = any(7000), y = any(7000);
    specks.push_back({x, y, x + 4 + any(20), y + 4 + any(20)});
  }
  BOXED_CLUMPS text(specks, 7100, 7100);
  make_lines(text);
  EXPECT_LE(text.region.lines.size(), 10000);
}

}  // namespace
}  // namespace zenk
