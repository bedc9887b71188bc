#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "host/decomposition/decomposition.h"

namespace zenk {
namespace {

// One zone of text: letters of 10 pixels, a space in the text for each further 10. Its cells when it becomes a table:
// the places of their left and right sides, in letters.
std::string cells_of(const std::vector<std::string>& lines) {
  constexpr i32 LETTER_SIZE = 10, LINE = 20;
  CPage page;
  CZone zone;
  std::size_t length = 0;
  for (const std::string& line : lines) length = std::max(length, line.size());
  zone.AddRect(0, 0, LETTER_SIZE * static_cast<i32>(length), LINE * static_cast<i32>(lines.size()));
  page.InsertOCRZone(0, zone);
  for (std::size_t y = 0; y < lines.size(); ++y) {
    for (std::size_t x = 0; x < lines[y].size(); ++x) {
      if (lines[y][x] == ' ') continue;
      LETTER letter;
      letter.code = static_cast<u16>(lines[y][x]);
      letter.left = static_cast<u16>(LETTER_SIZE * x), letter.top = static_cast<u16>(LINE * y + 5);
      letter.width = letter.height = LETTER_SIZE, letter.size = LETTER_SIZE;
      page.GetLetters().AddLetter(&letter);
    }
    page.GetLetters().AddLineEnd();
  }
  EXPECT_EQ(FindNonGriddedTables(page, 0), ERR_OK);
  const CZone& found = page.OCRZone(0);
  if (found.type != WT_TABLE) return "text";
  std::string cells;
  for (int i = 0; i < found.table->GetCellNumber(); ++i) {
    tagRECT cell;
    found.table->GetCellRect(i, cell);
    if (cell.left == 0 && i > 0) cells += "/ ";
    cells += std::to_string(cell.left / LETTER_SIZE) + "-" + std::to_string(cell.right / LETTER_SIZE) + " ";
  }
  return cells;
}

}  // namespace

TEST(ColumnTables, HaveLinesWithTheSameGaps) {
  EXPECT_EQ(cells_of({"nails    10", "a hammer  5", "screws   20"}), "0-8 8-11 / 0-8 8-11 / 0-8 8-11 ");
  // What reaches over a gap is one cell.
  EXPECT_EQ(cells_of({"things for sale", "nails   2    10", "screws  3    20", "pins    4     5"}),
            "0-15 / 0-7 7-11 11-15 / 0-7 7-11 11-15 / 0-7 7-11 11-15 ");
}

TEST(ColumnTables, AreNeitherProseNorLists) {
  EXPECT_EQ(cells_of({"it was   a long", "day  and we had", "nothing to   eat", "for the whole of", "it but some old"}),
            "text");
  EXPECT_EQ(
      cells_of({"1.   the first of all things", "2.   the second one is longer", "3.   and this is the last one"}),
      "text");
  EXPECT_EQ(cells_of({"Yours,     Ann", "in haste"}), "text");
}

}  // namespace zenk
