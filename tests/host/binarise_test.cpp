// Binarising, and changes of depth and palette.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "drawn/drawn_page.h"
#include "host/image/image_ops.h"
#include "host/page/page.h"

namespace zenk {
namespace {

// A grey page whose light falls to 45 % on its left side, with noise. It has lines of letter-like strokes: black ones,
// pale ones, black ones in a tinted box and white ones in a dark box. `truth` says where ink is.
struct UnevenPage {
  CImage grey, truth;

  UnevenPage() {
    EXPECT_TRUE(grey.Create(900, 700, 8) && truth.Create(900, 700, 1));
    std::mt19937 random(7);
    for (i32 y = 0; y < 700; ++y)
      for (i32 x = 0; x < 900; ++x) {
        const int part = y / 175;  // black, pale, tinted box, dark box
        const bool margin = x < 60 || x >= 840 || y % 175 < 25 || y % 175 >= 150;
        const bool stroke = !margin && y % 25 < 15 && x % 12 < 4 && x % 150 > 30;
        f64 value = 230;
        if (part == 2 && !margin) value = 170;
        if (part == 3 && !margin) value = 70;
        if (stroke) value = part == 1 ? 140 : part == 3 ? 230 : 40;
        const f64 light = 1 - 0.55 * std::max(0, 450 - x) / 450;
        grey.row(y)[x] = static_cast<u8>(value * light + static_cast<int>(random() % 13) - 6);
        const bool ink = part == 3 ? !margin && !stroke : stroke;
        if (ink) truth.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
      }
  }
};

TEST(BinariseTest, PrintOfAnyDarknessComesOutOfUnevenPaper) {
  const UnevenPage page;
  CImage bw;
  ASSERT_EQ(ImgConvert2BW_1(page.grey, 0, 50, 0, 0, bw), ERR_OK);
  int wrong[4] = {};
  for (i32 y = 0; y < 700; ++y)
    for (i32 x = 0; x < 900; ++x) wrong[y / 175] += bw.GetPixel(x, y) != page.truth.GetPixel(x, y);
  for (const int count : wrong) EXPECT_LT(count, 900 * 175 / 1000);
}

// A carbon copy: its letters are pale, and those of every third line are paler still. On a page of black print such
// grey marks shine through from the back.
TEST(BinariseTest, ThePalestLettersOfPalePagesAreInk) {
  const auto share_of_pale_ink = [](int usual) {
    CImage grey, bw;
    EXPECT_TRUE(grey.Create(900, 600, 300, 300, 8));
    std::mt19937 random(9);
    const auto is_stroke = [](i32 x, i32 y) { return y % 60 < 24 && x % 16 < 5; };
    const auto is_pale = [](i32 y) { return y / 60 % 3 == 0; };
    for (i32 y = 0; y < grey.height; ++y)
      for (i32 x = 0; x < grey.width; ++x)
        grey.row(y)[x] = static_cast<u8>((!is_stroke(x, y) ? 200 : is_pale(y) ? 155 : usual) + random() % 7);
    EXPECT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
    i32 strokes = 0, ink = 0;
    for (i32 y = 0; y < grey.height; ++y)
      for (i32 x = 0; x < grey.width; ++x)
        if (is_stroke(x, y) && is_pale(y)) ++strokes, ink += bw.GetPixel(x, y);
    return static_cast<f64>(ink) / strokes;
  };
  EXPECT_GT(share_of_pale_ink(125), 0.95);
  EXPECT_LT(share_of_pale_ink(30), 0.05);
}

// Thermal paper that lay in the sun, beside the black edge of the scanner's lid. Among black letters, such faint ones
// are of the back.
TEST(BinariseTest, FaintLettersOfCleanPaperAreInk) {
  for (const bool has_black_print : {false, true}) {
    CImage grey, bw;
    ASSERT_TRUE(grey.Create(900, 900, 300, 300, 8));
    const auto is_stroke = [](i32 x, i32 y) { return x > 60 && y % 60 < 24 && x % 16 < 5; };
    for (i32 y = 0; y < grey.height; ++y)
      for (i32 x = 0; x < grey.width; ++x)
        grey.row(y)[x] = x < 20 ? 0 : !is_stroke(x, y) ? 255 : has_black_print && y < 600 ? 20 : 225;
    ASSERT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
    EXPECT_EQ(bw.GetPixel(402, 790), !has_black_print);
  }
}

// Between letters a thin light stroke is a dash, also where it touches one. In the blank below them it is dirt.
TEST(BinariseTest, ThinDashesBetweenLettersAreInk) {
  CImage grey, bw;
  ASSERT_TRUE(grey.Create(900, 600, 300, 300, 8));
  std::mt19937 random(3);
  const auto is_stroke = [](i32 x, i32 y) { return y % 100 < 28 && x % 16 < 5 && x % 160 > 32; };
  const auto is_dash = [](i32 x, i32 y) { return (y % 100 == 14 || y % 100 == 64) && x % 160 >= 2 && x % 160 < 48; };
  for (i32 y = 0; y < grey.height; ++y)
    for (i32 x = 0; x < grey.width; ++x)
      grey.row(y)[x] = static_cast<u8>((is_stroke(x, y) ? 30 : is_dash(x, y) ? 160 : 225) + random() % 5);
  ASSERT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
  EXPECT_TRUE(bw.GetPixel(340, 214));
  EXPECT_TRUE(bw.GetPixel(30, 214));  // opens the line
  EXPECT_FALSE(bw.GetPixel(340, 264));
}

// A soft scan leaves of small points less than of strokes. Where no line has one, they are dirt.
TEST(BinariseTest, PalePointsBesideLettersAreInk) {
  CImage grey, bw;
  ASSERT_TRUE(grey.Create(900, 600, 300, 300, 8));
  const auto is_stroke = [](i32 x, i32 y) { return y % 100 < 28 && x % 16 < 5 && x % 160 > 32; };
  const auto is_dot = [](i32 x, i32 y) {
    const bool is_full_stop = x < 480 && y % 100 >= 25 && y % 100 < 28;
    const bool is_of_colon = x >= 480 && ((y % 100 >= 10 && y % 100 < 13) || (y % 100 >= 25 && y % 100 < 28));
    return x % 160 >= 154 && x % 160 < 157 && (is_full_stop || is_of_colon || (y % 100 >= 60 && y % 100 < 63));
  };
  for (i32 y = 0; y < grey.height; ++y)
    for (i32 x = 0; x < grey.width; ++x)
      grey.row(y)[x] = static_cast<u8>(is_stroke(x, y) ? 30 : is_dot(x, y) ? 195 : 235);
  ASSERT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
  EXPECT_TRUE(bw.GetPixel(475, 226));
  EXPECT_TRUE(bw.GetPixel(795, 226));
  EXPECT_TRUE(bw.GetPixel(795, 211));
  EXPECT_FALSE(bw.GetPixel(475, 261));
}

TEST(BinariseTest, ThinSlashesBetweenLettersAreInk) {
  CImage grey, bw;
  ASSERT_TRUE(grey.Create(900, 600, 300, 300, 8));
  std::mt19937 random(3);
  const auto is_stroke = [](i32 x, i32 y) { return y % 100 < 28 && x % 12 < 4 && (x % 168 < 28 || x % 168 >= 60); };
  const auto is_slash = [](i32 x, i32 y) { return y % 50 < 28 && x % 168 == 54 - 20 * (y % 50) / 28; };
  for (i32 y = 0; y < grey.height; ++y)
    for (i32 x = 0; x < grey.width; ++x)
      grey.row(y)[x] = static_cast<u8>((is_stroke(x, y) ? 30 : is_slash(x, y) ? 180 : 225) + random() % 5);
  ASSERT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
  EXPECT_TRUE(bw.GetPixel(212, 214));
  EXPECT_FALSE(bw.GetPixel(212, 264));
}

// The shadow of a fold runs down the sheet, rough and grey, across lines of black strokes. Beside it stands a grey stem
// of a headline, as wide as the fold.
TEST(BinariseTest, FoldsArePaperAndGreyStemsAreInk) {
  CImage grey, bw;
  ASSERT_TRUE(grey.Create(900, 1200, 300, 300, 8));
  std::mt19937 random(5);
  const tagRECT fold{400, 0, 430, 1200}, stem{700, 300, 730, 600};
  const auto is_stroke = [](i32 x, i32 y) { return y % 100 < 25 && x % 16 < 5 && x < 600; };
  for (i32 y = 0; y < 1200; ++y)
    for (i32 x = 0; x < 900; ++x) {
      const bool in_fold = x >= fold.left && x < fold.right;
      const bool in_stem = x >= stem.left && x < stem.right && y >= stem.top && y < stem.bottom;
      const int noise = static_cast<int>(random() % 41) - 20;
      grey.row(y)[x] = static_cast<u8>((is_stroke(x, y) ? 30 : in_fold || in_stem ? 130 : 230) + noise);
    }
  ASSERT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
  i32 strokes = 0, lost = 0, dirt = 0;
  for (i32 y = 0; y < 1200; ++y)
    for (i32 x = fold.left; x < fold.right; ++x) {
      const bool ink = bw.GetPixel(x, y);
      strokes += is_stroke(x, y), lost += is_stroke(x, y) && !ink, dirt += !is_stroke(x, y) && ink;
    }
  EXPECT_LT(lost, strokes / 50);
  EXPECT_LT(dirt, fold.width() * fold.height() / 50);
  u32 counts[2];
  ASSERT_EQ(ImageHistogram(bw, &stem, counts), ERR_OK);
  EXPECT_GT(counts[1], static_cast<u32>(stem.width() * stem.height() * 95 / 100));
}

// Long words of blurred type are grey lines, too.
TEST(BinariseTest, BlurredWordsAreNoFolds) {
  CImage grey, bw;
  ASSERT_TRUE(grey.Create(900, 600, 300, 300, 8));
  const auto is_word = [](i32 x, i32 y) { return y % 50 < 24 && x % 290 < 260; };
  const auto is_stroke = [&](i32 x, i32 y) { return is_word(x, y) && x % 12 < 8; };
  for (i32 y = 0; y < grey.height; ++y)
    for (i32 x = 0; x < grey.width; ++x)
      grey.row(y)[x] = static_cast<u8>(is_stroke(x, y) ? 130 : is_word(x, y) ? 185 : 230);
  ASSERT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
  i32 strokes = 0, ink = 0;
  for (i32 y = 0; y < grey.height; ++y)
    for (i32 x = 0; x < grey.width; ++x)
      if (is_stroke(x, y)) ++strokes, ink += bw.GetPixel(x, y);
  EXPECT_GT(ink, strokes * 95 / 100);
}

// Rows of "n", their arches as pale as worn print has them. On a page whose other letters are whole, the same thin pale
// strokes only lead from one letter to the next.
TEST(BinariseTest, HairlinesAreKeptWhereLettersFallToPieces) {
  const auto count_pieces = [](i32 arch_width, int enhancement = 0) {
    CImage grey, bw;
    EXPECT_TRUE(grey.Create(900, 600, 300, 300, 8));
    std::mt19937 random(9);
    for (i32 y = 0; y < 600; ++y)
      for (i32 x = 0; x < 900; ++x) {
        const i32 column = x % 40, row = y % 60;
        const bool in_line = x >= 40 && x < 840 && row >= 20 && row < 42;
        const bool is_stem = column < 5 || (column >= 16 && column < 21);
        const bool is_arch = row < 22 && column < arch_width;
        const bool is_whole = arch_width > 21 && row >= 30 && row < 34 && column < 21;
        const int value = !in_line ? 225 : is_stem || is_whole ? 50 : is_arch ? 170 : 225;
        grey.row(y)[x] = static_cast<u8>(value + static_cast<int>(random() % 7) - 3);
      }
    EXPECT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, enhancement, bw), ERR_OK);
    i32 pieces = 0;  // in the first line: gaps in its top rows
    for (i32 x = 1; x < 900; ++x) pieces += bw.GetPixel(x, 21) && !bw.GetPixel(x - 1, 21);
    return pieces;
  };
  EXPECT_EQ(count_pieces(21), 20);
  EXPECT_EQ(count_pieces(40), 40);
  EXPECT_EQ(count_pieces(40, ALL_HAIRLINES), 1);
}

// Small letters with narrow eyes, as a soft lens shows them: more grey than white is left between their strokes.
TEST(BinariseTest, SoftLettersKeepTheirEyes) {
  constexpr i32 PITCH = 20, ROWS = 32, SIDE = 900;
  const auto print_at = [](i32 x, i32 y) {
    const i32 column = x % PITCH, row = y % ROWS;
    if (column >= 12 || row >= 10) return 230;
    return row >= 4 && row < 6 && column >= 3 && column < 9 ? 160 : 20;
  };
  CImage grey, bw;
  ASSERT_TRUE(grey.Create(SIDE, SIDE, 300, 300, 8));
  for (i32 y = 0; y < SIDE; ++y)
    for (i32 x = 0; x < SIDE; ++x) {
      i32 sum = 0;
      for (i32 v = -2; v <= 2; ++v)
        for (i32 u = -2; u <= 2; ++u)
          sum += (3 - std::abs(u)) * (3 - std::abs(v)) * print_at(x + u + PITCH, y + v + ROWS);
      grey.row(y)[x] = static_cast<u8>(sum / 81);
    }
  ASSERT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
  i32 letters = 0, eyes = 0;
  for (i32 y = ROWS; y + ROWS < SIDE; y += ROWS)
    for (i32 x = PITCH; x + PITCH < SIDE; x += PITCH)
      letters += bw.GetPixel(x + 5, y + 2), eyes += !bw.GetPixel(x + 5, y + 4);
  EXPECT_EQ(letters, 27 * 43);
  EXPECT_EQ(eyes, letters);
}

// Black strokes on the rough paper of a scan whose contrast was raised.
TEST(BinariseTest, RoughPaperStaysPaper) {
  CImage grey, bw;
  ASSERT_TRUE(grey.Create(900, 600, 300, 300, 8));
  std::mt19937 random(9);
  std::normal_distribution<f32> normal;
  const auto is_stroke = [](i32 x, i32 y) { return y % 60 < 24 && x % 16 < 5 && x % 160 > 30; };
  for (i32 y = 0; y < grey.height; y += 3)
    for (i32 x = 0; x < grey.width; x += 3) {
      const i32 fibre = static_cast<i32>(200 + 16 * normal(random));
      for (i32 i = 0; i < 9; ++i)
        grey.row(y + i / 3)[x + i % 3] = static_cast<u8>(is_stroke(x + i % 3, y + i / 3) ? 20 : std::min(fibre, 255));
    }
  ASSERT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
  i32 strokes = 0, lost = 0, dirt = 0;
  for (i32 y = 0; y < grey.height; ++y)
    for (i32 x = 0; x < grey.width; ++x) {
      const bool ink = bw.GetPixel(x, y);
      strokes += is_stroke(x, y), lost += is_stroke(x, y) && !ink, dirt += !is_stroke(x, y) && ink;
    }
  EXPECT_LT(lost, strokes / 100);
  EXPECT_LT(dirt, strokes / 100);
}

// Between lines of black strokes there are grey ones: blurred, as what shines through from the back, or worn letters
// with sharp edges. In a coarse scan all letters are soft.
TEST(BinariseTest, SoftGreyMarksAreOfTheBack) {
  const auto share_of_marks = [](bool soft, bool coarse = false) {
    constexpr i32 WIDTH = 16, HEIGHT = 60, MARK_Y = 40;
    CImage grey, bw;
    EXPECT_TRUE(grey.Create(900, 600, 300, 300, 8));
    for (i32 y = 0; y < grey.height; ++y)
      for (i32 x = 0; x < grey.width; ++x) {
        const i32 dx = x % WIDTH - WIDTH / 2, dy = y % HEIGHT - MARK_Y, stroke_y = y % HEIGHT - 10;
        const auto blot = [dx](i32 from_middle, f64 width) {
          return std::exp(-dx * dx / width - from_middle * from_middle / 60.0);
        };
        const f64 mark = soft ? blot(dy, 18) : std::abs(dx) < 3 && std::abs(dy) < 10;
        const f64 stroke = coarse ? blot(stroke_y, 40) : std::abs(dx) < 3 && std::abs(stroke_y) <= 10;
        grey.row(y)[x] = static_cast<u8>(225 - std::max(200 * stroke, 70 * mark));
      }
    EXPECT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
    i32 ink = 0, all = 0;
    for (i32 y = MARK_Y; y < grey.height; y += HEIGHT)
      for (i32 x = WIDTH / 2; x < grey.width; x += WIDTH) ++all, ink += bw.GetPixel(x, y);
    return static_cast<f64>(ink) / all;
  };
  EXPECT_LT(share_of_marks(true), 0.05);
  EXPECT_GT(share_of_marks(false), 0.95);
  EXPECT_GT(share_of_marks(true, true), 0.95);
}

// A round smear of specks, dark ones and light ones, over lines of black strokes.
TEST(BinariseTest, OfStainsOnlyTheLettersAreInk) {
  CImage grey, bw;
  ASSERT_TRUE(grey.Create(900, 600, 300, 300, 8));
  std::mt19937 random(9);
  const auto is_stroke = [](i32 x, i32 y) { return y % 50 < 22 && x % 16 < 5 && x % 160 > 30; };
  const auto is_stained = [](i32 x, i32 y) { return (x - 450) * (x - 450) + (y - 300) * (y - 300) < 80 * 80; };
  for (i32 y = 0; y < grey.height; y += 2)
    for (i32 x = 0; x < grey.width; x += 2) {
      const i32 speck = static_cast<i32>(random() % 150);
      for (const auto& [dx, dy] : {std::pair{0, 0}, {1, 0}, {0, 1}, {1, 1}})
        grey.row(y + dy)[x + dx] = static_cast<u8>(is_stroke(x + dx, y + dy) ? 20
                                                   : is_stained(x, y)        ? 80 + speck
                                                                             : 235);
    }
  ASSERT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
  i32 strokes = 0, lost = 0, dirt = 0;
  for (i32 y = 0; y < grey.height; ++y)
    for (i32 x = 0; x < grey.width; ++x) {
      strokes += is_stroke(x, y), lost += is_stroke(x, y) && !bw.GetPixel(x, y);
      dirt += !is_stroke(x, y) && bw.GetPixel(x, y);
    }
  EXPECT_LT(lost, strokes / 100);
  EXPECT_EQ(dirt, 0);
}

TEST(BinariseTest, BlankPaperStaysBlankAndPaleRulesAreForTheLineFinder) {
  CImage grey, bw;
  ASSERT_TRUE(grey.Create(400, 300, 8));
  std::mt19937 random(3);
  for (i32 y = 0; y < 300; ++y)
    for (i32 x = 0; x < 400; ++x) grey.row(y)[x] = static_cast<u8>(150 + x / 8 + random() % 16);
  ASSERT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
  EXPECT_TRUE(IsImgEmpty(bw));

  for (i32 y = 100; y < 103; ++y)
    for (i32 x = 50; x < 350; ++x) grey.row(y)[x] = static_cast<u8>(grey.row(y)[x] * 83 / 100);
  ASSERT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
  u32 counts[2];
  ASSERT_EQ(ImageHistogram(bw, nullptr, counts), ERR_OK);
  EXPECT_LT(counts[1], 300u);
  ASSERT_EQ(CreateBwForLineDet(CPage(), grey, bw), ERR_OK);
  const tagRECT rule{50, 100, 350, 103};
  ASSERT_EQ(ImageHistogram(bw, &rule, counts), ERR_OK);
  EXPECT_GT(counts[1], 850u);

  const CImage nothing;
  EXPECT_EQ(ImgConvert2BW_1(nothing, 0, 50, 0, 0, bw), ERR_NO_IMAGE);
  EXPECT_EQ(bw.width, 400);
}

TEST(ImageDepthTest, DepthsKeepWhatAPixelStandsFor) {
  CImage ink, grey, colour, back;
  ASSERT_TRUE(ink.Create(19, 2, 1));
  ink.row(0)[0] = 0x81;
  ink.row(1)[2] = 0x20;
  ASSERT_EQ(ImgTransform(ink, nullptr, nullptr, 8, grey), ERR_OK);
  EXPECT_EQ(grey.GetPixel(0, 0), 0u);
  EXPECT_EQ(grey.GetPixel(1, 0), 255u);
  ASSERT_EQ(ImgTransform(grey, nullptr, nullptr, 24, colour), ERR_OK);
  ASSERT_EQ(ImgTransform(colour, nullptr, nullptr, 1, back), ERR_OK);
  for (i32 y = 0; y < 2; ++y)
    for (i32 x = 0; x < 19; ++x) EXPECT_EQ(back.GetPixel(x, y), ink.GetPixel(x, y));

  const u8 lut[2] = {3, 7};
  ASSERT_EQ(ImgConvert1to8LUT(ink, lut, grey), ERR_OK);
  EXPECT_EQ(grey.GetPixel(7, 0), 7u);
  EXPECT_EQ(grey.GetPixel(8, 0), 3u);
}

TEST(ImageDepthTest, PalettesHoldTheColoursOfThePicture) {
  CImage colour, indexed, back;
  ASSERT_TRUE(colour.Create(90, 30, 24));
  const u8 three[3][3] = {{250, 250, 240}, {200, 30, 40}, {20, 60, 180}};
  for (i32 y = 0; y < 30; ++y)
    for (i32 x = 0; x < 90; ++x) std::copy_n(three[x / 30], 3, colour.row(y) + 3 * x);
  ASSERT_EQ(ImgTransformPalette(colour, nullptr, nullptr, indexed), ERR_OK);
  ASSERT_EQ(indexed.bpp, 8);
  const u8* palette = indexed.GetPaletteAddress();
  ASSERT_TRUE(palette);
  for (i32 i = 0; i < 3; ++i)
    for (int c = 0; c < 3; ++c) EXPECT_NEAR(palette[3 * indexed.GetPixel(30 * i + 15, 15) + c], three[i][c], 8);
  EXPECT_TRUE(std::equal(palette + 765, palette + 768, palette + 762));  // unused entries repeat the last colour
  ASSERT_EQ(ImgTransform(indexed, nullptr, nullptr, 24, back), ERR_OK);
  EXPECT_NEAR(back.GetPixel(45, 10) & 0xff, 200, 8);
  CImage grey;
  ASSERT_TRUE(grey.Create(5, 5, 8));
  ASSERT_EQ(ImgTransformPalette(grey, nullptr, nullptr, indexed), ERR_OK);
  EXPECT_EQ(indexed.GetPaletteAddress()[3 * 77], 77);
}

// White print on colour is light print on a middle grey: its ground must be ink, or the letters are lost. Dark letters
// on such a ground need it to be paper, also between rows that are white, and where text stands close to the box.
TEST(BinariseTest, GroundOfLightLettersIsInk) {
  const std::string words = "The night train was taken off again, and nobody knows why.";
  drawn::Page page;
  const auto box = [&](f64 y, RGB8 ground, RGB8 letters) {
    page.add(drawn::Panel{.area = {40, y, 220, 60}, .colour = ground});
    page.add(drawn::Text{.paragraphs = {{.text = words, .colour = letters}}, .columns = {{50, y + 12, 200, 40}}});
  };
  box(40, {28, 146, 96}, {255, 255, 255});
  box(120, {233, 154, 165}, {});
  drawn::Table table{.area = {40, 200, 220, 120},
                     .rows = {{"Wells", "31"}, {"Zoar", "7"}, {"Kirkby", "48"}, {"Wells", "9"}}};
  table.fills = {{RGB8{233, 154, 165}, RGB8{233, 154, 165}}, {}, {RGB8{233, 154, 165}, RGB8{233, 154, 165}}, {}};
  page.add(table);
  page.add(drawn::Text{.paragraphs = {{.text = words + " " + words}}, .columns = {{40, 340, 220, 200}}});
  page.add(drawn::Panel{.area = {300, 40, 220, 18}, .colour = RGB8{112, 112, 112}});
  page.add(drawn::Text{.paragraphs = {{.text = "Harbour and Ferry"}}, .columns = {{304, 42, 210, 16}}});
  page.add(drawn::Text{.paragraphs = {{.text = words + " " + words}}, .columns = {{300, 61, 220, 200}}});
  const drawn::Drawing drawing = drawn::draw(page, {.grey = true, .grain = 3, .blur = 1});
  CImage bw;
  ASSERT_EQ(ImgConvert2BW_1(drawing.grey, 0, 50, 0, 0, bw), ERR_OK);
  i32 wrong = 0;
  for (const drawn::Letter& letter : drawing.letters) {
    // Of what is around a letter, most is ground.
    const tagRECT& b = letter.box;
    i32 ink = 0, all = 0;
    for (i32 x = b.left - 3; x < b.right + 3; ++x)
      for (const i32 y : {b.top - 3, b.bottom + 2}) ink += static_cast<i32>(bw.GetPixel(x, y)), ++all;
    wrong += letter.light ? 2 * ink < all : 2 * ink > all;
  }
  EXPECT_EQ(wrong, 0);
}

}  // namespace
}  // namespace zenk
