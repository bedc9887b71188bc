/*
 * Lays out numbers as in a column of prices, runs settle_amounts over them and checks which signs
 * it restores. The place matters as much as the text: each NUMBER gives where its right end lies,
 * and `settled` works out the boxes of its letters from there. The amounts that come earlier in
 * the list serve as the pattern by which later, damaged ones are judged.
 */
#include "Engine/words/repair/amounts.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "host/text/characters.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

// A number that ends at that place of its row.
struct NUMBER {
  std::u16string text;
  // In the same units as the boxes: numbers with an equal `end` are flush right.
  int end;
  bool ends_row = false;
  std::size_t at_foot = std::u16string::npos;  // the letter that lies at the foot of the others
};

std::string settled(const std::vector<NUMBER>& numbers, i32 language = LANG_GERMAN) {
  constexpr int DIGIT = 20;
  CHOSEN_WORDS text;
  text.region.language = language;
  for (const NUMBER& number : numbers)
    text.add(number.text, [&number](LATTICE& line) {
      for (std::size_t i = 0; i < number.text.size(); ++i) {
        I2BOX& box = line.clumps[i]->letters.front()->box;
        // Letters stand 20 apart and are 16 wide, counted back from the end. For "21" with end 440
        // the boxes begin at 400 and 420.
        box.x0 = static_cast<i16>(number.end - DIGIT * static_cast<int>(number.text.size() - i));
        box.x1 = static_cast<i16>(box.x0 + 16);
        // A hyphen or the letter at the foot keeps only its lowest 4 rows, as a point would.
        if (number.text == u"-" || i == number.at_foot) box.y0 = static_cast<i16>(box.y1 - 4);
      }
      if (number.ends_row) clump_set_flags(line.end(), CLUMP::LINE_END);
    });
  return text.text_after(settle_amounts);
}

}  // namespace

TEST(Amounts, GetTheirFadedPointWhereTheColumnHasIt) {
  const std::vector<NUMBER> column = {{u"12.50", 500}, {u"RM3.75", 500}, {u"9.50", 500}};
  // The column goes in front, so that its amounts stand above the damaged one.
  const auto with = [&column](std::vector<NUMBER> more) {
    more.insert(more.begin(), column.begin(), column.end());
    return settled(more);
  };
  // In "12.50" with end 500 the point begins at 440. "21" ends at 440 and "09" begins at 460, so
  // the gap between them lies just where the column has its point.
  EXPECT_EQ(with({{u"21", 440}, {u"09", 500}}), "12.50 RM3.75 9.50 21. 09 ");
  EXPECT_EQ(with({{u"RM21", 440}, {u"09", 500}}), "12.50 RM3.75 9.50 RM21. 09 ");
  // Numbers of an index, a number of three digits, and too few amounts above.
  EXPECT_EQ(with({{u"21", 340}, {u"23", 400}}), "12.50 RM3.75 9.50 21 23 ");
  EXPECT_EQ(with({{u"21", 420}, {u"009", 500}}), "12.50 RM3.75 9.50 21 009 ");
  // A total in other type, whose point stands by itself and was read as something else.
  EXPECT_EQ(with({{u"RM21", 640}, {u"-", 660}, {u"09", 700, true}}), "12.50 RM3.75 9.50 RM21 . 09 ");
  // Here "09" begins at 660, where "21" ends, so no room is left for a point.
  EXPECT_EQ(with({{u"21", 660}, {u"09", 700, true}}), "12.50 RM3.75 9.50 21 09 ");
  EXPECT_EQ(settled({{u"12.50", 500}, {u"21", 440}, {u"09", 500}}), "12.50 21 09 ");
}

TEST(Amounts, HaveADecimalPointInEnglish) {
  const std::vector<NUMBER> amounts = {{u"12.50", 500}, {u"3,75", 500}, {u"1,200", 500}};
  // Two digits after the comma make it a decimal point in English; the three of "1,200" make it a
  // separator of thousands. In German the comma is right in both.
  EXPECT_EQ(settled(amounts, LANG_ENGLISH), "12.50 3.75 1,200 ");
  EXPECT_EQ(settled(amounts, LANG_GERMAN), "12.50 3,75 1,200 ");
}

TEST(Amounts, HaveNoSlashBeforeTheirPoint) {
  // The slash becomes a 7 only directly before the point and after a digit or the currency; in
  // "2/5.00" and "a/.50" it stays.
  EXPECT_EQ(settled({{u"RM/.50", 500}, {u"1/.40", 500}, {u"2/5.00", 500}, {u"a/.50", 500}}),
            "RM7.50 17.40 2/5.00 a/.50 ");
}

TEST(Amounts, AreInRinggitWhereOthersAre) {
  const std::vector<NUMBER> amounts = {
      {u"RH12.50", 500}, {u"RH", 400}, {u"3.75", 500}, {u"Tax(RH)", 500}, {u"RH", 500}};
  EXPECT_EQ(settled(amounts), "RH12.50 RH 3.75 Tax(RH) RH ");
  std::vector<NUMBER> with_known = amounts;
  // One certain "RM" is enough to correct the others, even one that stands apart before its number
  // or in brackets after "Tax". The last "RH" has no plain number after it and stays.
  with_known.push_back({u"RM9.20", 500});
  EXPECT_EQ(settled(with_known), "RM12.50 RM 3.75 Tax(RM) RH RM9.20 ");
}

TEST(Amounts, HaveNoFigureAtTheFootOfOthers) {
  // Index 3 of "541758" is the second 7's place, so a low mark there becomes the point of
  // "541.58". The same digits at full height stay, and so does a low one at the start, where no
  // point can follow a figure.
  EXPECT_EQ(settled({{u"541758", 500, false, 3}, {u"541758", 500}, {u"1702", 500, false, 0}}), "541.58 541758 1702 ");
  EXPECT_EQ(settled({{u"415", 500, false, 2}, {u"415", 500}}), "41. 415 ");
}
