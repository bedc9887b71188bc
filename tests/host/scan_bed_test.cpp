/*
 * Draws a sheet of print with a strip to its right, then counts connected pieces of ink before and
 * after remove_scan_bed. Dirt in the strip has to go whichever side it is turned to, while a
 * column of print or line numbers in the same place have to stay. Comparing counts works because
 * letters and dots are separate pieces.
 */
#include "host/scan/scan_bed.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "host/image/ink_labels.h"

namespace zenk {
namespace {

constexpr i32 SIDE = 1500, SHEET = 1250;  // pixels; the bed lies to the right of the sheet

void fill(CImage& bw, i32 left, i32 top, i32 width, i32 height) {
  // Nothing is clipped here, so callers must keep the rectangle inside the image.
  for (i32 y = top; y < top + height; ++y)
    for (i32 x = left; x < left + width; ++x) bw.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
}

// Rows of strokes like letters; each fourth has a dot.
void print(CImage& bw, i32 left, i32 right) {
  for (i32 y = 100; y < SIDE - 100; y += 50)
    for (i32 x = left, letter = 0; x < right; x += 24, ++letter) {
      fill(bw, x, y + 8, 5, 20);
      // The dot ends 4 rows above its stroke and so is a piece of its own, small enough to be
      // mistaken for dirt.
      if (letter % 4 == 0) fill(bw, x, y, 5, 4);
    }
}

void strew(CImage& bw, i32 specks, i32 largest) {
  std::mt19937 random(3);
  const auto below = [&random](i32 limit) { return static_cast<i32>(random() % static_cast<u32>(limit)); };
  // The largest size is taken off the range of the corner, so no speck runs over the right or
  // bottom edge.
  for (i32 i = 0; i < specks; ++i)
    fill(bw, SHEET + below(SIDE - SHEET - largest), below(SIDE - largest), 1 + below(largest), 1 + below(largest));
}

std::ptrdiff_t pieces_right_of(const CImage& bw, i32 column) {
  return std::ranges::count_if(INK_LABELS(bw).boxes(), [column](const tagRECT& box) { return box.left >= column; });
}

TEST(ScanBed, GoesFromAnySideOfTheSheet) {
  CImage sheet;
  ASSERT_TRUE(sheet.Create(SIDE, SIDE, 300, 300, 1));
  print(sheet, 150, SHEET - 50);
  const auto letters = pieces_right_of(sheet, 0);
  CImage scan = sheet;
  strew(scan, 5000, 9);
  for (const int turn : {1, 2, 3, 4}) {
    CImage turned;
    ASSERT_TRUE(scan.RotateImageArea(turned, nullptr, turn));
    remove_scan_bed(turned, 300);
    // All pieces are counted, from column 0, because the strip may now lie on another side.
    EXPECT_EQ(pieces_right_of(turned, 0), letters) << turn;
  }
}

TEST(ScanBed, IsNoColumnOfPrintHoweverDusty) {
  for (const i32 specks : {0, 600}) {
    CImage bw;
    ASSERT_TRUE(bw.Create(SIDE, SIDE, 300, 300, 1));
    print(bw, 150, SHEET - 50), print(bw, SHEET, SIDE - 10);
    strew(bw, specks, 3);
    const auto pieces = pieces_right_of(bw, 0);
    remove_scan_bed(bw, 300);
    // The dust counts too: in a strip taken for print, not even specks may be removed.
    EXPECT_EQ(pieces_right_of(bw, 0), pieces) << specks;
  }
}

TEST(ScanBed, LeavesTheNumbersOfLinesInDirt) {
  CImage bw;
  ASSERT_TRUE(bw.Create(SIDE, SIDE, 300, 300, 1));
  print(bw, 150, SHEET - 50);
  strew(bw, 1000, 3);
  for (i32 y = 100; y < SIDE - 100; y += 250) fill(bw, SHEET + 100, y, 5, 28), fill(bw, SHEET + 120, y, 5, 28);
  remove_scan_bed(bw, 300);
  // Six heights from 100 to 1350 with two strokes each. A speck that touches a stroke belongs to
  // its piece and does not change the number.
  EXPECT_EQ(pieces_right_of(bw, SHEET), 12);
}

}  // namespace
}  // namespace zenk
