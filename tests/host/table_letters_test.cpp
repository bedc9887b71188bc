/*
 * Sorts the letters of a table page by cell and checks text, cell numbers and end marks. The
 * letters go in line by line across the columns, as they would be read, and must come out cell by
 * cell. TablePage holds the zones and the grid that decide where each letter belongs; the zones
 * must be there before the sort.
 */
#include <gtest/gtest.h>

#include "host/decomposition/decomposition.h"

namespace zenk {
namespace {

// A page of ordinary text (zone 0) and a table of two rows and two columns (zone 1).
struct TablePage {
  CPage page;

  TablePage() {
    page.Attach(IMAGE_OCR, new CImage);
    page.GetImage(IMAGE_OCR)->Create(400, 400, 1);
    CZone text, table;
    text.AddRect(0, 0, 400, 90);
    table.AddRect(100, 100, 300, 200);
    table.type = WT_TABLE;
    std::vector<CELL_INFO> cells(4);
    // Cell rectangles count from the table's corner, not the page's. Cells run row by row: 0 and 1
    // above, 2 and 3 below.
    for (i32 i = 0; i < 4; ++i) cells[i].rect = {i % 2 * 100, i / 2 * 50, i % 2 * 100 + 100, i / 2 * 50 + 50};
    table.table = std::make_shared<CTable>(cells, std::vector{0, 50, 100}, std::vector{0, 100, 200});
    page.InsertOCRZone(0, text);
    page.InsertOCRZone(1, table);
  }
  // Letters of one line; a space stands between them.
  void add_line(u16 zone, i32 y, const std::vector<std::pair<char16_t, i32>>& line) {
    CLetterCont& letters = page.GetLetters();
    for (std::size_t i = 0; i < line.size(); ++i) {
      LETTER letter;
      letter.code = line[i].first;
      letter.left = static_cast<u16>(line[i].second), letter.top = static_cast<u16>(y);
      letter.width = letter.height = 10;
      letter.zone = zone;
      // The space starts at the right edge of the letter before it, as each letter is 10 wide.
      if (i > 0) letters.AddSpace(static_cast<u16>(letters.Last()->left + 10), 1, false);
      letters.AddLetter(&letter);
    }
    letters.AddLineEnd();
  }
};

TEST(SortLettersByCells, PutsTheLinesOfACellTogether) {
  TablePage p;
  p.add_line(0, 20, {{'x', 10}, {'y', 30}});
  p.add_line(1, 110, {{'a', 110}, {'b', 130}, {'c', 210}});
  p.add_line(1, 130, {{'d', 110}, {'e', 297}});  // the last one reaches out of the table
  p.add_line(1, 160, {{'f', 220}});
  const u16 alternative[] = {'o', 0};
  // Spaces count as letters, so index 8 is "d". After the sort it has moved to index 6 and must
  // have taken its alternative along.
  ASSERT_TRUE(p.page.GetLetters().insertAltern(8, alternative));

  ASSERT_EQ(SortLettersByCells(p.page), ERR_OK);
  const CLetterCont& letters = p.page.GetLetters();
  // The spaces between "b" and "c" and between "d" and "e" go, as they stood between cells; the
  // one inside "a b" stays.
  EXPECT_EQ(letters.Text(), "x y\n\na b\nd\nc\ne\nf\n\n");
  std::string cells, ends;
  for (const LETTER& letter : letters.letters()) {
    if (letter.zone != 1) continue;
    cells += static_cast<char>('0' + letter.cell);
    // The row end is asked for first, so a letter with both marks shows as "r". Cell 2 is empty,
    // and "f" in cell 3 still ends its row.
    ends += letter.marks & MARK_ROW_END ? 'r' : letter.marks & MARK_CELL_END ? 'c' : '.';
  }
  EXPECT_EQ(cells, "0000113");
  EXPECT_EQ(ends, "...c.rr");
  const LETTER& d = letters.letters()[6];
  ASSERT_EQ(d.alternatives, 1);
  EXPECT_EQ(letters.Alternatives(d)[0], 'o');
  const std::string text = letters.Text();
  // Sorting letters that are already in order must change nothing.
  ASSERT_EQ(SortLettersByCells(p.page), ERR_OK);
  EXPECT_EQ(letters.Text(), text);
}

TEST(SortLettersByCells, KeepsACommaThatHangsIntoTheNextRow) {
  TablePage p;
  for (const char16_t code : {u'1', u',', u'5'}) {
    LETTER letter;
    letter.code = code;
    letter.left = static_cast<u16>(110 + 10 * p.page.GetLetters().Count());
    // The comma reaches from 147 to 155, with its middle just below the row border at 150. By its
    // box alone it would land in the lower cell; the baseline and size are those of its
    // neighbours.
    letter.top = code == ',' ? 147 : 130, letter.width = 8, letter.height = code == ',' ? 8 : 20;
    letter.baseline = 150, letter.size = 20;
    letter.zone = 1;
    p.page.GetLetters().AddLetter(&letter);
  }
  p.page.GetLetters().AddLineEnd();
  ASSERT_EQ(SortLettersByCells(p.page), ERR_OK);
  EXPECT_EQ(p.page.GetLetters().Text(), "1,5\n\n");
}

}  // namespace
}  // namespace zenk
