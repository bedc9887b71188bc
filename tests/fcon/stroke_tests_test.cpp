// What single drawn letters say about their font.
#include <gtest/gtest.h>

#include <string>

#include "Engine/fcon/strokes/stroke_tests.h"
#include "drawn/drawn_page.h"
#include "host/page/letters.h"

namespace zenk {
namespace {

// Style and slant are told apart from each other, so a letter may stand in slanted and in one of
// the other two as well.
struct FOUND {
  std::string serif, sans, slanted;  // the letters
};

FOUND test_letters(const char* characters, const drawn::Font& font) {
  std::string text;
  // A space behind each letter keeps its neighbours' ink away from its box.
  for (const char* c = characters; *c; ++c) text += std::string(1, *c) + " ";
  drawn::Page page{.width = 420, .height = 60};
  page.add(drawn::Text{.paragraphs = {{.text = text, .font = font}}, .columns = {{10, 10, 400, 40}}});
  const drawn::Drawing drawing = drawn::draw(page);
  const PIXELS image(const_cast<CImage&>(drawing.bw));
  FOUND found;
  for (const drawn::Letter& letter : drawing.letters) {
    GALLEY_LETTER entry{.code = static_cast<i32>(letter.character),
                        .left = letter.box.left,
                        .top = letter.box.top,
                        .width = letter.box.width(),
                        .height = letter.box.height()};
    // The answer is written into the entry itself, as its style and its slant.
    stroke_test_dispatch(entry, image);
    const char c = static_cast<char>(letter.character);
    if (entry.style == LETTER_SERIF) found.serif += c;
    if (entry.style == LETTER_SANS_SERIF) found.sans += c;
    if (entry.slant >= 3) found.slanted += c;
  }
  return found;
}

TEST(StrokeTests, TellSerifsAndSlant) {
  for (const f64 size : {9.0, 12.0}) {
    // Letters are collected in the order of the drawing, so equal strings mean that each letter
    // was told, and none twice.
    const FOUND serif = test_letters("AEFHKLTWhknmru", {.family = "Liberation Serif", .size = size});
    EXPECT_EQ(serif.serif, "AEFHKLTWhknmru") << size;
    EXPECT_EQ(serif.sans + serif.slanted, "") << size;
    const FOUND sans = test_letters("BDEFHKLMNPRhknpu", {.family = "Liberation Sans", .size = size});
    EXPECT_EQ(sans.sans, "BDEFHKLMNPRhknpu") << size;
    EXPECT_EQ(sans.serif + sans.slanted, "") << size;
    // Italic letters are checked for slant only, whatever style they are given.
    const FOUND italic = test_letters("BDHKLMTbdhk", {.family = "Liberation Serif", .size = size, .italic = true});
    EXPECT_EQ(italic.slanted, "BDHKLMTbdhk") << size;
  }
}

TEST(StrokeTests, EndForAnyInk) {
  PIXELS page;
  ASSERT_TRUE(page.allocate(600, 300, 1, 300, 300));
  // A fixed seed gives the same noise in each run; the arithmetic wraps at 32 bits.
  u32 seed = 1;
  for (i32 y = 0; y < page.y_size(); ++y)
    for (i32 i = 0; i < page.bytes_per_line(); ++i) {
      seed = seed * 1664525 + 1013904223;
      // Shifts bind more tightly than &, so two bytes of the seed are combined and about a quarter
      // of the bits are ink. Each third row stays blank.
      page.image_data(0, y)[i] = static_cast<u8>(y % 3 ? seed >> 24 & seed >> 16 : 0);
    }
  for (const char c : std::string("124ABDEFHKLMNRTCIOPSUWYbcdefhijklmnopqrstuwy0$x"))
    for (i32 i = 0; i < 400; ++i) {
      // Widths run from 1 to 130 and heights from 1 to 200. With left up to 399 and top up to 49,
      // boxes end at 529 and 249 at most, within the page of 600 by 300.
      GALLEY_LETTER letter{.code = c, .left = i, .top = i % 50, .width = 1 + i * 7 % 130, .height = 1 + i * 13 % 200};
      stroke_test_dispatch(letter, page);
      EXPECT_LE(letter.slant, 15);
    }
}

}  // namespace
}  // namespace zenk
