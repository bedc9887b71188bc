// Pages that are read at several scales, by a reader that knows more words at one of them.
#include "host/loading/page_reading.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <bit>
#include <utility>
#include <vector>

#include "tests/temporary_folder.h"

namespace zenk {
namespace {

constexpr i32 WIDTH = 400, HEIGHT = 600;
constexpr u8 DOUBTFUL = 60;  // a letter's confidence

struct PageReading : testing::Test {
  TEMPORARY_FOLDER folder;
  std::string file = folder.file("scan.png");
  std::vector<i32> read_at;  // the widths of the pages that were read
  std::unique_ptr<CPage> page;
  LoadReport report;

  void SetUp() override {
    CImage scan;
    ASSERT_TRUE(scan.Create(WIDTH, HEIGHT, 300, 300, 1));
    for (i32 y = 100; y < 500; y += 40)
      for (i32 x = 40; x < 360; x += 20)
        for (i32 row = y; row < y + 16; ++row) scan.row(row)[x / 8] = 0xff;
    ASSERT_EQ(scan.Save(file.c_str()), 0);
  }
  // A word of ten letters, `known` or not, in each line; `code` for every page but the first.
  PAGE_READER reader(i32 width_of_best, RECERR code = ERR_OK) {
    return [=, this](CPage& read) {
      const i32 width = read.GetImage(IMAGE_OCR)->width;
      read_at.push_back(width);
      if (code && read_at.size() > 1) return code;
      for (i32 i = 0; i < 50; ++i) {
        LETTER letter;
        letter.left = letter.top = 200, letter.width = letter.height = 10;
        letter.code = 'a', letter.confidence = width >= width_of_best ? 0 : 0x80 | DOUBTFUL;
        read.GetLetters().AddLetter(&letter);
      }
      return ERR_OK;
    };
  }
  RECERR read(const PAGE_READER& by, i32 dpi = 0) {
    return ReadPage(file.c_str(), 0, {.dpi = dpi, .deskew = false}, by, page, &report);
  }
};

TEST_F(PageReading, KeepsTheScaleThatMakesMostSense) {
  EXPECT_EQ(read(reader(2 * WIDTH)), ERR_OK);
  EXPECT_EQ(read_at, (std::vector<i32>{WIDTH, 2 * WIDTH}));  // no third one: it all makes sense
  EXPECT_EQ(page->GetImage(IMAGE_OCR)->width, 2 * WIDTH);
  EXPECT_EQ(page->transform[0], 2);
  EXPECT_EQ(page->GetLetters().Count(), 50);
  EXPECT_EQ(page->GetImage(IMAGE_OCR)->x_res, 600);
  EXPECT_EQ(report.dpi, 300);
  EXPECT_EQ(report.way.read_as, 150);
}

TEST_F(PageReading, EndsWithTheFirstReadingThatMakesSense) {
  EXPECT_EQ(read(reader(WIDTH)), ERR_OK);
  EXPECT_EQ(read_at, std::vector<i32>{WIDTH});
}

// The last word of the second line is sure only with another amount of ink. The first line is clear, and so is where
// the second one begins: neither is looked at again.
TEST_F(PageReading, ReadsDoubtfulWordsOfAFairGreyScanAgain) {
  constexpr i32 CLEAR_LINE = 200, DOUBTFUL_LINE = 300, LETTERS = 36;
  const auto left_of = [](i32 i) { return 40 + 8 * i; };
  CImage grey;
  ASSERT_TRUE(grey.Create(WIDTH, HEIGHT, 300, 300, 8));
  for (i32 y = 0; y < HEIGHT; ++y) std::fill_n(grey.row(y), WIDTH, u8{230});
  for (const i32 top : {CLEAR_LINE, DOUBTFUL_LINE})
    for (i32 y = top; y < top + 10; ++y)
      for (i32 i = 0; i < LETTERS; ++i)
        if (i % 6 > 0) std::fill_n(grey.row(y) + left_of(i), 5, u8{40});
  ASSERT_EQ(grey.Save(file.c_str()), 0);
  using WORDS = std::array<bool, 3>;  // the last one of the clear line, the first and the last one of the other
  std::vector<WORDS> have_ink;        // on each page that was read
  std::size_t last_doubtful = 1;
  const PAGE_READER reads = [&](CPage& read) {
    const CImage& ink = *read.GetImage(IMAGE_OCR);
    const auto has_ink = [&](i32 letter, i32 line) { return ink.GetPixel(left_of(letter) + 2, line + 5) != 0; };
    have_ink.push_back(
        {has_ink(LETTERS - 2, CLEAR_LINE), has_ink(2, DOUBTFUL_LINE), has_ink(LETTERS - 2, DOUBTFUL_LINE)});
    const bool is_unsure = have_ink.size() <= last_doubtful;
    for (const i32 top : {CLEAR_LINE, DOUBTFUL_LINE})
      for (i32 i = 0; i < LETTERS; ++i) {
        const bool is_doubtful = is_unsure && top == DOUBTFUL_LINE && i >= LETTERS - 5;
        LETTER letter;
        letter.left = static_cast<u16>(left_of(i)), letter.top = static_cast<u16>(top);
        letter.width = 5, letter.height = 10;
        letter.code = i % 6 == 0 ? ' ' : is_doubtful ? 'b' : 'a';
        letter.confidence = is_doubtful ? 0x80 | DOUBTFUL : 0;
        letter.marks = i == LETTERS - 1 ? MARK_LINE_END : 0;
        read.GetLetters().AddLetter(&letter);
      }
    return ERR_OK;
  };
  EXPECT_EQ(read(reads), ERR_OK);
  EXPECT_EQ(have_ink, (std::vector<WORDS>{{true, true, true}, {false, false, true}, {false, false, true}}));
  EXPECT_EQ(page->GetLetters().Text().find('b'), std::string::npos);
  ASSERT_EQ(report.readings.size(), 3);
  EXPECT_NE(name_of(report.readings[1]), name_of(report.readings[2]));
  ASSERT_EQ(ReadAgain(scan_of_file(file.c_str(), 0), report.readings[1], reads, page), ERR_OK);
  EXPECT_EQ(have_ink.back(), (WORDS{false, false, true}));
  // What two readings agree on is settled.
  have_ink.clear(), last_doubtful = 2;
  EXPECT_EQ(read(reads), ERR_OK);
  EXPECT_EQ(have_ink.size(), 2);
}

// Letters that stand apart and fall to pieces, as where a scanner cut its greys too high. Small ones would fill up.
TEST_F(PageReading, GivesThinStrokesOfTwoValuedScansMoreInk) {
  const auto ink_at_best = [this](u16 letter_height) {
    i64 least = 0, best = 0;
    const PAGE_READER reads = [&](CPage& read) {
      const CImage& bits = *read.GetImage(IMAGE_OCR);
      i64 ink = 0;
      for (i32 y = 0; y < bits.height; ++y)
        for (i32 x = 0; x < bits.width / 8; ++x) ink += std::popcount(bits.row(y)[x]);
      if (!least) least = ink;
      const bool is_known = bits.width == WIDTH && ink > least;
      if (is_known) best = ink;
      for (i32 i = 0; i < 50; ++i) {
        LETTER letter;
        letter.left = static_cast<u16>(7 * i), letter.top = 200, letter.width = 4, letter.height = letter_height;
        letter.code = 'a', letter.confidence = is_known ? 0 : 0x80 | DOUBTFUL;
        read.GetLetters().AddLetter(&letter);
      }
      return ERR_OK;
    };
    EXPECT_EQ(read(reads), ERR_OK);
    return static_cast<f64>(best) / static_cast<f64>(least);
  };
  EXPECT_NEAR(ink_at_best(25), 10 * 18 / (8. * 16), 0.01);  // a pixel on each side
  EXPECT_EQ(ink_at_best(12), 0);
}

TEST_F(PageReading, ReadsAgainWhatEachWordComesFrom) {
  const SCAN_SOURCE scan = scan_of_file(file.c_str(), 0);
  ASSERT_EQ(ReadPage(scan, {.deskew = false}, reader(2 * WIDTH), page, &report), ERR_OK);
  ASSERT_EQ(report.readings.size(), 2);
  for (const PAGE_READING& reading : report.readings) ASSERT_EQ(ReadAgain(scan, reading, reader(1), page), ERR_OK);
  EXPECT_EQ(read_at, (std::vector<i32>{WIDTH, 2 * WIDTH, 2 * WIDTH, WIDTH}));
}

TEST_F(PageReading, TakesTheHostsWordForTheResolution) {
  EXPECT_EQ(read(reader(2 * WIDTH), 300), ERR_OK);
  EXPECT_EQ(read_at, std::vector<i32>{WIDTH});
}

TEST_F(PageReading, OnlyAWishToStopEndsItEarly) {
  EXPECT_EQ(read(reader(2 * WIDTH, ERR_NO_MEMORY)), ERR_OK);
  EXPECT_EQ(page->GetLetters().Count(), 50);
  read_at.clear();
  EXPECT_EQ(read(reader(2 * WIDTH, ERR_CANCELLED)), ERR_CANCELLED);
  EXPECT_EQ(read_at.size(), 2);
}

TEST_F(PageReading, EndsWithACodeWhenTheReaderThrows) {
  const PAGE_READER reads = reader(2 * WIDTH);
  for (const std::size_t last : {0u, 1u}) {
    read_at.clear();
    const RECERR code = read([&](CPage& read) { return read_at.size() < last ? reads(read) : throw std::bad_alloc(); });
    EXPECT_EQ(code, last == 0 ? ERR_NO_MEMORY : ERR_OK);
    EXPECT_EQ(page->GetLetters().Count(), last == 0 ? 0 : 50);
  }
}

}  // namespace
}  // namespace zenk
