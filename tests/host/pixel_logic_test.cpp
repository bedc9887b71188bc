// Operations on 1-bit pixels, each against the plain definition on a random image with an odd width.
#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "host/image/image_ops.h"
#include "host/scan/specks.h"

namespace zenk {
namespace {

// The width is no multiple of 8: 203 pixels fill 25 bytes and the top 3 bits of a 26th, so an
// operation that works on whole bytes or words must still get the partial end of a row right.
constexpr i32 W = 203, H = 37;

// Bits are set but not cleared, so this counts on Create handing out a blank image. The fixed seed
// gives the same picture on each run.
CImage noise(unsigned seed, int percent, i32 w = W, i32 h = H) {
  CImage image;
  EXPECT_TRUE(image.Create(w, h, 1));
  std::mt19937 random(seed);
  for (i32 y = 0; y < h; ++y)
    for (i32 x = 0; x < w; ++x)
      if (static_cast<int>(random() % 100) < percent) image.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  return image;
}

// Sums up the wrong pixels and checks the sum once, so that a broken operation gives one failure
// and not thousands.
void expect_ink(const CImage& image, const std::function<bool(i32, i32)>& is_ink) {
  int wrong = 0;
  for (i32 y = 0; y < image.height; ++y)
    for (i32 x = 0; x < image.width; ++x) wrong += image.GetPixel(x, y) != static_cast<u32>(is_ink(x, y));
  EXPECT_EQ(wrong, 0);
}

// The neighbourhood's code as CustomFilt9 has it.
int code_at(const CImage& image, i32 x, i32 y) {
  int code = 0;
  // Bit 0 is the upper left neighbour, bit 4 the pixel itself, bit 8 the lower right one. At the
  // borders this asks GetPixel for places outside the image, such as x = -1 or 203, so the filters
  // must take those for what GetPixel returns there.
  for (int place = 0; place < 9; ++place)
    code |= static_cast<int>(image.GetPixel(x + place % 3 - 1, y + place / 3 - 1)) << place;
  return code;
}

TEST(PixelLogicTest, NeighbourhoodFiltersFollowTheirDefinitions) {
  const auto ones = [](int code) { return __builtin_popcount(static_cast<unsigned>(code)); };
  // Bits 1, 3, 4, 5 and 7: the pixel and its neighbours above, left, right and below, without the
  // corners.
  constexpr int PLUS = 0b010111010;
  struct Row {
    const char* name;
    RECERR (*run)(CImage&);
    std::function<bool(int)> rule;
  };
  const Row rows[] = {{"dilate 8", ImgDilatation8, [](int code) { return code != 0; }},
                      {"erode 8", ImgErosion8, [](int code) { return code == 511; }},
                      {"dilate 4", ImgDilatation4, [](int code) { return (code & PLUS) != 0; }},
                      {"erode 4", ImgErosion4, [](int code) { return (code & PLUS) == PLUS; }},
                      {"median", Median, [&](int code) { return ones(code) >= 5; }}};
  for (const int percent : {8, 50, 92}) {
    const CImage source = noise(3, percent);
    for (const Row& row : rows) {
      SCOPED_TRACE(row.name);
      CImage image = source;
      ASSERT_EQ(row.run(image), ERR_OK);
      expect_ink(image, [&](i32 x, i32 y) { return row.rule(code_at(source, x, y)); });
    }
    u8 table[512];
    // Codes that leave 3 when divided by 5 give ink: 3 * 37 = 111 leaves 1. Bits taken in mirrored
    // order show up, since code 3 mirrored is 6, and 222 leaves 2, which is paper.
    for (int code = 0; code < 512; ++code) table[code] = static_cast<u8>(code * 37 % 5 == 1 ? 255 : 0);
    CImage image = source;
    ASSERT_EQ(CustomFilt9(image, nullptr, table), ERR_OK);
    expect_ink(image, [&](i32 x, i32 y) { return table[code_at(source, x, y)] != 0; });
    CImage map;
    ASSERT_TRUE(map.Create(25, 4, 8));
    for (i32 i = 0; i < 100; i += 3) map.row(i / 25)[i % 25] = 1;
    image = source;
    ASSERT_EQ(CustomFilt9(image, &map, table), ERR_OK);
    expect_ink(image, [&](i32 x, i32 y) {
      // The map is stretched over the image. A cell is 203 / 25 = 8.12 pixels wide, so cell 1
      // starts at x = 9 and not on a byte boundary. Pixels under a zero cell must stay as they
      // were.
      const bool covered = map.GetPixel(x * 25 / W, y * 4 / H);
      return covered ? table[code_at(source, x, y)] != 0 : source.GetPixel(x, y) != 0;
    });
  }
  CImage grey;
  ASSERT_TRUE(grey.Create(9, 9, 8));
  EXPECT_EQ(Median(grey), ERR_NO_IMAGE);
}

TEST(PixelLogicTest, ASmallerImageJoinsItsOwnAreaOnly) {
  const CImage source = noise(1, 50), other = noise(2, 50, 150, 20);
  CImage image = source;
  ASSERT_EQ(AndImgs(image, other), ERR_OK);
  // The edge at 150 falls inside a byte, after 6 of its bits; the other 2 must survive the
  // joining.
  expect_ink(image,
             [&](i32 x, i32 y) { return source.GetPixel(x, y) && (x >= 150 || y >= 20 || other.GetPixel(x, y)); });
  image = source;
  ASSERT_EQ(XorImgs(image, other), ERR_OK);
  // No bounds are needed here: GetPixel has to give 0 beyond the smaller image, and so the source
  // is expected unchanged there.
  expect_ink(image, [&](i32 x, i32 y) { return source.GetPixel(x, y) != other.GetPixel(x, y); });
}

TEST(PixelLogicTest, RunsAndCountsAgreeWithThePixels) {
  CImage image = noise(4, 60);
  // The bottom lies below the last row and must be cut to 37, which leaves 157 * 32 = 5024 pixels
  // to count.
  const tagRECT area{13, 5, 170, 99};
  u32 counts[2], ink = 0;
  ASSERT_EQ(ImageHistogram(image, &area, counts), ERR_OK);
  const std::vector<u32> profile = ImageProfileH(image);
  i16 runs[W][2];
  for (i32 y = 5; y < H; ++y) {
    const int count = GetRuns(PIXELS(image), y, 13, 170, W, runs);
    i32 at = 13;
    // A run holds its first column and the one after its last. The position carries on from run to
    // run, so each column from 13 to 169 is checked once, as paper or as ink.
    for (int i = 0; i < count; ++i) {
      for (; at < runs[i][0]; ++at) EXPECT_EQ(image.GetPixel(at, y), 0u);
      for (; at < runs[i][1]; ++at, ++ink) EXPECT_EQ(image.GetPixel(at, y), 1u);
    }
    for (; at < 170; ++at) EXPECT_EQ(image.GetPixel(at, y), 0u);
    // With room for 2 runs the search must stop at 2, though these rows hold more.
    EXPECT_EQ(GetRuns(PIXELS(image), y, 13, 170, 2, runs), 2);
  }
  EXPECT_EQ(counts[1], ink);
  EXPECT_EQ(counts[0], static_cast<u32>(157 * (H - 5)) - ink);
  u32 column = 0;
  for (i32 y = 0; y < H; ++y) column += image.GetPixel(101, y);
  EXPECT_EQ(profile[101], column);

  const tagRECT outside{900, 0, 901, 1};
  // The array still holds the numbers of the call before, so a sum of 0 shows that a failing call
  // clears them too.
  EXPECT_EQ(ImageHistogram(image, &outside, counts), ERR_NO_IMAGE);
  EXPECT_EQ(counts[0] + counts[1], 0u);
  EXPECT_FALSE(IsImgEmpty(image));
  image.ClearRect(nullptr);
  EXPECT_TRUE(IsImgEmpty(image));
  image.row(3)[W / 8] = 0x20;  // the last pixel of a row
  EXPECT_FALSE(IsImgEmpty(image));
}

TEST(PixelLogicTest, SpecksGoAndWhatTheAreaCutsStays) {
  const char* const before[] = {"#...........", ".......##...", "..##...##...", "..##........", "......######",
                                ".#....#.####", "..#...######", "...#..######", "......######"};
  const char* const after[] = {"............", "............", "............", "............", "......######",
                               ".#....######", "..#...######", "...#..######", "......######"};
  CImage image;
  ASSERT_TRUE(image.Create(12, 9, 1));
  const auto draw = [&] {
    image.ClearRect(nullptr);
    for (i32 y = 0; y < 9; ++y)
      for (i32 x = 0; x < 12; ++x)
        if (before[y][x] == '#') image.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  };
  draw();
  EXPECT_EQ(CountLonePixels(PIXELS(image)), 2) << "one of ink, one of paper";
  const INK_PIECES pieces = count_ink_pieces(image);
  // The diagonal of three hangs together by its corners. It is one piece, neither single nor among
  // the larger ones; split up, it would add three singles.
  EXPECT_EQ(pieces.single, 1);
  EXPECT_EQ(pieces.larger, 3) << "of 4, one with a hole";
  // Both 2 by 2 blocks go and the hole is filled, but the diagonal stays: it has fewer pixels than
  // a block, yet spans 3 by 3.
  ASSERT_EQ(DespecklePepperSalt(image, nullptr, 3, 2), ERR_OK);
  expect_ink(image, [&](i32 x, i32 y) { return after[y][x] == '#'; });
  draw();
  const tagRECT area{3, 0, 12, 9};  // cuts the first block and the diagonal
  // With 1 in place of 3 the hole in the large block stays open. Pieces that reach across x = 3
  // are kept whole, not trimmed at the edge.
  ASSERT_EQ(DespecklePepperSalt(image, &area, 1, 2), ERR_OK);
  expect_ink(image, [&](i32 x, i32 y) { return before[y][x] == '#' && !(x >= 7 && x <= 8 && y >= 1 && y <= 2); });
}

}  // namespace
}  // namespace zenk
