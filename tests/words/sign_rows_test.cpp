#include "Engine/words/repair/sign_rows.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <string_view>

#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/text_line.h"
#include "host/base/strings.h"
#include "host/page/page.h"
#include "tests/words/lattice.h"

namespace zenk {
namespace {

constexpr i32 PITCH = 20, SIZE = 16, TOP = 10;  // of the clumps of a LATTICE

// A line of one word that was read as `text`, with the ink of `shape`(letter, x, y) in each letter's place. Its last
// letters may be `taller` ones. What is left of it: its text, or nothing where it is left out.
template <class SHAPE>
std::string settled(std::u16string_view text, SHAPE shape, std::size_t taller = 0) {
  CPage page;
  auto image = std::make_unique<CImage>();
  EXPECT_TRUE(image->Create(PITCH * static_cast<i32>(text.size()), 3 * SIZE, 1));
  for (i32 letter = 0; letter < std::ssize(text); ++letter)
    for (i32 y = 0; y < SIZE; ++y)
      for (i32 x = 0; x < SIZE; ++x)
        if (const i32 at = PITCH * letter + x; shape(letter, x, y))
          image->row(TOP + y)[at / 8] |= static_cast<u8>(0x80 >> at % 8);
  page.Attach(IMAGE_OCR, image.release());
  LATTICE lattice(text);
  for (CLUMP* clump : lattice.clumps)
    for (LETTER_REC* letter : clump->letters) letter->box.y1 = TOP + SIZE;
  for (std::size_t i = text.size() - taller; i < text.size(); ++i)
    lattice.clumps[i]->letters.front()->box.y0 -= SIZE / 2;
  LINE_REC line;
  WORD_REC word;
  word.line = &line;
  WORD_ALT alternative;
  alternative.first_word = alternative.last_word = &word;
  alternative.readings.push_front(lattice.reading().release());
  lattice.region.chosen_words.push_back({&alternative, alternative.readings.front()});
  POLY_REGN* const regions[] = {&lattice.region};
  engine_state().page = &page;
  settle_sign_rows(regions);
  engine_state().page = nullptr;
  return word_alt_test_flag(alternative, WORD_ALT::JUNK) ? "" : utf8(lattice.region.chosen_words[0].reading->text);
}

bool is_star(i32, i32 x, i32 y) { return std::abs(x - 8) < 2 || std::abs(x - y) < 2 || std::abs(x + y - 15) < 2; }

TEST(SignRows, AreWholeWhereSomeLettersShowTheSign) {
  EXPECT_EQ(settled(u"*anesaor*rusoen*", is_star), "****************");
  EXPECT_EQ(settled(u"sxxzaxxsrxsoxxnz", is_star), "****************");
}

TEST(SignRows, EndWhereTheLastFiguresOfACardBegin) {
  EXPECT_EQ(settled(u"*anesaor*rus1776", is_star, 4), "************1776");
  EXPECT_EQ(settled(u"*anesaor*rus1776", is_star), "****************");
}

// Its signs differ as much as those of a short text do.
TEST(SignRows, AreKnownByTheirLengthWhereTheyAreBlurred) {
  const auto is_worn_star = [](i32 letter, i32 x, i32 y) {
    return is_star(letter, x, y) && (x + letter * letter) % 5 > 0;
  };
  EXPECT_EQ(settled(u"*anesaor*rusoen**anesaor*rusoen*", is_worn_star), std::string(32, '*'));
}

TEST(SignRows, AreLeftOutWhereNoneDoes) { EXPECT_EQ(settled(u"snouaetsrksoeenu", is_star), ""); }

TEST(SignRows, AreNoHiddenNumbersAndNoWords) {
  EXPECT_EQ(settled(u"XXXXXXXXXXKXXXXX", is_star), "XXXXXXXXXXKXXXXX");
  EXPECT_EQ(settled(u"0oO00oQ0O0o0oO0O", is_star), "0oO00oQ0O0o0oO0O");
  const auto is_letter = [](i32 letter, i32 x, i32 y) { return (x * (letter * letter % 7 + 1) + y * letter) % 11 < 4; };
  EXPECT_EQ(settled(u"*xx*zaxx*rxsoxx*", is_letter), "*xx*zaxx*rxsoxx*");
}

}  // namespace
}  // namespace zenk
