#include "host/loading/better_words.h"

#include <gtest/gtest.h>

#include <string_view>
#include <vector>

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

i32 take_words(CPage& page, CPage& other, i32 first_row = 0) {
  return take_likeliest_words(page, std::vector{SCAN_WORDS(other, first_row)});
}

void lay_down(CPage& page) {
  for (LETTER& letter : page.GetLetters().letters())
    std::swap(letter.left, letter.top), std::swap(letter.width, letter.height);
}

TEST(BetterWords, ComeFromTheSamePlaceOfTheScan) {
  CPage page, other;
  print(page, 1, {u"the H0USE is", u"OLD", u"WAS 12"});
  print(other, 2, {u"our house is", u"ODD", u"of 12"});
  EXPECT_EQ(take_words(page, other), 1);
  EXPECT_EQ(page.GetLetters().Text(), "the house is\nOLD\nWAS 12\n");
  const LETTER& h = page.GetLetters().letters()[4];
  EXPECT_EQ(h.left, 140);
  EXPECT_EQ(h.width, 10);
  EXPECT_EQ(h.top, 100);
}

// On its side a word is as high as it is long, and all words beside it would pass for the same.
TEST(BetterWords, KeepTheirPlaceInTextThatRunsDown) {
  CPage page, other;
  print(page, 1, {u"G0SCHENENALP", u"is"});
  print(other, 1, {u"nothing", u"landschaft"});
  lay_down(page), lay_down(other);
  EXPECT_EQ(take_words(page, other), 0);
  CPage right;
  print(right, 1, {u"goschenenalp"});
  lay_down(right);
  EXPECT_EQ(take_words(page, right), 1);
}

TEST(BetterWords, AreThoseWithSurerLetters) {
  constexpr u8 DOUBTFUL = 60;
  CPage page, other;
  print(page, 1, {u"sea", u"HAB1BI"});
  print(other, 1, {u"see", u"HABIBI"});
  for (LETTER& letter : page.GetLetters().letters()) letter.confidence |= DOUBTFUL;
  EXPECT_EQ(take_words(page, other), 2);
  EXPECT_EQ(page.GetLetters().Text(), "see\nHABIBI\n");
  EXPECT_EQ(take_words(page, other), 0);
}

// A long known word with a doubtful letter is as likely to be right as an unknown one of good letters.
TEST(BetterWords, AreThoseWithSurerLettersWhereBothAreAsLikely) {
  CPage page, other;
  print(page, 1, {u"MASCHINEN"});
  print(other, 1, {u"MASOHINEN"});
  for (LETTER& letter : page.GetLetters().letters()) letter.confidence |= 10;
  other.GetLetters().letters()[3].confidence |= 10;
  ASSERT_EQ(SCAN_WORDS(page).words()[0].chance, SCAN_WORDS(other).words()[0].chance);
  EXPECT_EQ(take_words(page, other), 1);
  EXPECT_EQ(take_words(page, other), 0);
}

// Where only some lines were read again, a letter alone may look like a capital.
TEST(BetterWords, LeaveTheCaseOfLoneLettersToWholePages) {
  CPage page, other;
  print(page, 1, {u"x of", u"H of"});
  print(other, 1, {u"X of", u"k of"});
  for (LETTER& letter : page.GetLetters().letters()) letter.confidence |= 60;
  for (LETTER& letter : other.GetLetters().letters()) letter.confidence = 0;
  const SCAN_WORDS lines(other, 0, false);
  EXPECT_EQ(take_likeliest_words(page, {&lines, 1}), 1);
  EXPECT_EQ(page.GetLetters().Text(), "x of\nk of\n");
}

TEST(BetterWords, MayHaveAGapMoreOrLess) {
  CPage page, other;
  print(page, 1, {u"a NIGHTXAND day", u"the for MATION of", u"a DAY"});
  print(other, 1, {u"a night and day", u"the formations of", u"today"});
  EXPECT_EQ(take_words(page, other), 3);
  EXPECT_EQ(page.GetLetters().Text(), "a night and day\nthe formations of\ntoday\n");
}

// The number of a note is narrower than the room by which places of one word may differ.
TEST(BetterWords, KeepNarrowWordsBesideThem) {
  const auto print_note = [](CPage& page, std::u16string_view line) {
    print(page, 1, {line});
    LETTER& number = page.GetLetters().letters()[0];
    number.left = 114, number.width = 4;
  };
  CPage page, other;
  print_note(page, u"7 HEROD"), print_note(other, u"  herod");
  EXPECT_EQ(take_words(page, other), 1);
  EXPECT_EQ(page.GetLetters().Text(), "7 herod\n");
  CPage again;
  print_note(again, u"7 herod");
  for (LETTER& letter : page.GetLetters().letters()) letter.confidence |= 60;
  take_words(page, again);
  EXPECT_EQ(page.GetLetters().Text(), "7 herod\n");
}

// Dirt is hardly ever read again. Its line and its zone end with the word before.
TEST(BetterWords, AreNoDirt) {
  const auto print_page = [](CPage& page, std::initializer_list<std::u16string_view> lines) {
    page.Attach(IMAGE_OCR, new CImage);
    page.GetImage(IMAGE_OCR)->Create(1000, 1000, 1);
    print(page, 1, lines);
  };
  CPage page, other;
  print_page(page, {u"X the NEW house T", u"JL", u"T"}), print_page(other, {u"  the new house", u"jl"});
  for (LETTER& letter : page.GetLetters().letters())
    if (letter.confidence) letter.confidence |= 60;
  page.GetLetters().Last()->marks |= MARK_ZONE_END;
  std::vector<WORD_VOTE> votes;
  take_likeliest_words(page, std::vector{SCAN_WORDS(other)}, &votes);
  EXPECT_EQ(page.GetLetters().Text(), "the new house\njl\n\n");
  ASSERT_EQ(votes.size(), 2);
  EXPECT_EQ(page.GetLetters().letters()[votes[0].letter].code, u'n');
  EXPECT_EQ(page.GetLetters().letters()[votes[1].letter].code, u'j');
}

// A reading of single words does not know that this one goes on.
TEST(BetterWords, KeepTheHyphensAtTheEndsOfLines) {
  CPage page, other;
  print(page, 1, {u"comen-", u"zar", u"hey-", u"ALL"});
  print(other, 1, {u"comen.", u"", u"hey."});
  for (LETTER& letter : page.GetLetters().letters()) letter.confidence |= 60;
  EXPECT_EQ(take_words(page, other), 1);
  EXPECT_EQ(page.GetLetters().Text(), "comen-\nzar\nhey.\nALL\n");
}

// Of several that are as sure, two agree. One that is much surer than both wins nevertheless.
TEST(BetterWords, AreThoseOnWhichReadingsAgree) {
  CPage page, second, third;
  print(page, 1, {u"LA8OUR", u"KAN5AS"});
  print(second, 2, {u"LABOUR", u"KANGAS"});
  print(third, 1, {u"LABOUR", u"kansas"});
  std::vector<WORD_VOTE> votes;
  EXPECT_EQ(take_likeliest_words(page, std::vector{SCAN_WORDS(second), SCAN_WORDS(third)}, &votes), 2);
  EXPECT_EQ(page.GetLetters().Text(), "LABOUR\nkansas\n");
  EXPECT_EQ(reading_of(page.GetLetters().letters()[0]), 1);
  ASSERT_EQ(votes.size(), 2);
  EXPECT_EQ(reading_of(page.GetLetters().letters()[votes[1].letter]), 2);
  EXPECT_EQ(votes[1].voices[0].text, u"KAN5AS");
}

TEST(BetterWords, KeepAGapThatMostReadingsHave) {
  CPage page, second, third;
  print(page, 1, {u"THE SEA"});
  print(second, 1, {u"the sea"});
  print(third, 1, {u"theisea"});
  take_likeliest_words(page, std::vector{SCAN_WORDS(third), SCAN_WORDS(second)});
  EXPECT_EQ(page.GetLetters().Text(), "the sea\n");
}

// Those of single words have no whole lines to tell how wide spaces are.
TEST(BetterWords, KeepCodesWhole) {
  CPage page, other;
  print(page, 1, {u"B17-324"});
  print(other, 1, {u"B 17-324"});
  other.GetLetters().letters().back().width = 9;
  take_likeliest_words(page, std::vector{SCAN_WORDS(other), SCAN_WORDS(other)});
  EXPECT_EQ(page.GetLetters().Text(), "B17-324\n");
}

TEST(BetterWords, KeepTheEndsOfLines) {
  CPage page, other;
  print(page, 1, {u"FIRSI", u"L1NE"});
  print(other, 1, {u"first", u"line"});
  EXPECT_EQ(take_words(page, other), 2);
  EXPECT_EQ(page.GetLetters().Text(), "first\nline\n");
}

TEST(BetterWords, ComeFromAPartOfTheScan) {
  CPage page, part;
  print(page, 1, {u"FIRSI", u"L1NE"});
  print(part, 1, {u"line"});
  EXPECT_EQ(take_words(page, part, 40), 1);
  EXPECT_EQ(page.GetLetters().Text(), "FIRSI\nline\n");
}

}  // namespace
}  // namespace zenk
