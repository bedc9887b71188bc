/*
 * Compares how much of a page's ink is covered by letters that were read, for one line and for the
 * whole page.
 */
#include "host/loading/text_sense.h"

#include <gtest/gtest.h>

namespace zenk {
namespace {

// Two lines of blots with the size of letters; the first one was read.
TEST(TextSense, LacksWhatWasNotRead) {
  // Size and pitch are multiples of 8, so the blots can be drawn as whole bytes.
  constexpr i32 LETTERS = 10, SIZE = 16, PITCH = 24, LINES[] = {40, 100};
  CPage page;
  auto ink = std::make_unique<CImage>();
  ASSERT_TRUE(ink->Create(320, 200, 1));
  for (const i32 line : LINES)
    for (i32 i = 0; i < LETTERS; ++i)
      for (i32 y = line; y < line + SIZE; ++y)
        for (i32 x = 0; x < SIZE / 8; ++x) ink->row(y)[(i + 1) * PITCH / 8 + x] = 0xff;
  page.Attach(IMAGE_OCR, ink.release());
  for (i32 i = 0; i < LETTERS; ++i) {
    LETTER letter;
    letter.left = static_cast<u16>((i + 1) * PITCH), letter.top = LINES[0];
    letter.width = letter.height = SIZE, letter.code = 'a';
    page.GetLetters().AddLetter(&letter);
  }
  // Rows 0 to 80 take in the first line, 40 to 56, and leave out the second at 100.
  const TEXT_SENSE first = sense_of(page, {0, 80}), all = sense_of(page);
  EXPECT_GT(first.right, 0.9f * LETTERS);
  EXPECT_LT(first.wrong, 0.1f * LETTERS);
  EXPECT_EQ(all.right, first.right);
  // Each of the ten unread blots adds one to the wrong side and nothing to the right.
  EXPECT_FLOAT_EQ(all.wrong, first.wrong + LETTERS);
}

}  // namespace
}  // namespace zenk
