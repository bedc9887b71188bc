#include "host/loading/better_words.h"

#include <gtest/gtest.h>

#include <string_view>

namespace zenk {
namespace {

// Words of letters 10 pixels wide and 20 high, a line for each text; what stands in capitals is in no dictionary.
void print(CPage& page, i32 scale, std::initializer_list<std::u16string_view> lines) {
  page.transform[0] = page.transform[4] = scale;
  i32 y = 100;
  for (const std::u16string_view line : lines) {
    i32 x = 100;
    for (const char16_t c : line) {
      LETTER letter;
      letter.left = static_cast<u16>(x * scale), letter.top = static_cast<u16>(y * scale);
      letter.width = static_cast<u16>(10 * scale), letter.height = static_cast<u16>(20 * scale);
      letter.code = c, letter.confidence = c >= 'A' && c <= 'Z' ? 0x80 : 0;
      page.GetLetters().AddLetter(&letter);
      x += 10;
    }
    page.GetLetters().AddLineEnd();
    y += 40;
  }
}

TEST(BetterWords, ComeFromTheSamePlaceOfTheScan) {
  CPage page, other;
  print(page, 1, {u"the H0USE is", u"OLD", u"WAS 12"});
  print(other, 2, {u"our house is", u"ODD", u"of 12"});
  EXPECT_EQ(take_better_words(page, other), 1);
  EXPECT_EQ(page.GetLetters().Text(), "the house is\nOLD\nWAS 12\n");
  const LETTER& h = page.GetLetters().letters()[4];
  EXPECT_EQ(h.left, 140);
  EXPECT_EQ(h.width, 10);
  EXPECT_EQ(h.top, 100);
}

TEST(BetterWords, KeepTheEndsOfLines) {
  CPage page, other;
  print(page, 1, {u"FIRSI", u"L1NE"});
  print(other, 1, {u"first", u"line"});
  EXPECT_EQ(take_better_words(page, other), 2);
  EXPECT_EQ(page.GetLetters().Text(), "first\nline\n");
}

}  // namespace
}  // namespace zenk
