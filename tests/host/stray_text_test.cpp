/*
 * Types letters onto a page as boxes with codes, takes out the strays and compares the text that
 * is left. Two ordinary lines come first on each page, to give a letter size and line positions to
 * judge by. Their text is cut off the result, so the expectations name only what a case adds.
 */
#include "host/loading/stray_text.h"

#include <gtest/gtest.h>

#include <string_view>

namespace zenk {
namespace {

struct PRINTED {
  std::u16string_view text;
  i32 x, y;
  i32 scale = 1;
  u8 doubt = 0;  // LETTER::confidence
};

// Typing of letters 20 pixels apart, in lines of their own.
void type(CPage& page, std::initializer_list<PRINTED> lines) {
  for (const PRINTED& line : lines) {
    i32 x = line.x;
    for (const char16_t c : line.text) {
      // Letters without ascenders are 20 pixels high and other characters 30; y is the line they
      // stand on.
      const i32 height = (std::u16string_view(u"acemnorsuvwxz").find(c) == std::u16string_view::npos ? 30 : 20);
      LETTER letter;
      letter.code = c, letter.confidence = c == ' ' ? 0 : line.doubt;
      letter.left = static_cast<u16>(x), letter.top = static_cast<u16>(line.y - height * line.scale);
      letter.width = static_cast<u16>(14 * line.scale), letter.height = static_cast<u16>(height * line.scale);
      page.GetLetters().AddLetter(&letter);
      x += 20 * line.scale;
    }
    page.GetLetters().AddLineEnd();
  }
}

std::string text_without_strays(std::initializer_list<PRINTED> lines) {
  CPage page;
  type(page,
       {{u"we are here to learn how the old machine", 100, 200}, {u"has typed all that was to be read", 100, 260}});
  type(page, lines);
  take_out_strays(page, nullptr);
  const std::string text = page.GetLetters().Text();
  return text.substr(text.find("read\n") + 5);
}

TEST(StrayText, StandsLevelWithOtherText) {
  constexpr u8 UNKNOWN = 0x80 + 60;
  // The ordinary line at 200 ends before 900, so this doubtful word stands far to its right and
  // only 5 pixels lower. The same word on a line of its own stays.
  EXPECT_EQ(text_without_strays({{u"endlut", 1200, 205, 1, UNKNOWN}}), "");
  EXPECT_EQ(text_without_strays({{u"endlut", 100, 400, 1, UNKNOWN}}), "endlut\n");
  EXPECT_EQ(text_without_strays({{u"b7-1", 1200, 205, 1, UNKNOWN}}), "b7-1\n");  // of a list
}

TEST(StrayText, IsNotOfTheMachinesSize) {
  // Only the lone character at three times the size goes: large words stay, and so does a lone "3"
  // of ordinary size.
  EXPECT_EQ(text_without_strays({{u"3", 100, 900, 3}, {u"the end", 100, 1000, 3}, {u"3", 100, 1100}}), "the end\n3\n");
}

TEST(StrayText, IsAPunchHole) { EXPECT_EQ(text_without_strays({{u"@", 20, 600}, {u"at @ 5", 100, 700}}), "at @ 5\n"); }

// The edge of the sheet and the like. Where strokes stand between words, too, they part columns.
TEST(StrayText, IsAStrokeAtTheEndOfALine) {
  // A line that held nothing but a stroke goes together with its line end.
  EXPECT_EQ(text_without_strays({{u"| the end |", 100, 400}, {u"|", 100, 500}}), "the end\n");
  EXPECT_EQ(text_without_strays({{u"| the | end |", 100, 400}}), "| the | end |\n");
}

}  // namespace
}  // namespace zenk
