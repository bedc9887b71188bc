// Rule lines and ruled tables of drawn pages.
#include "host/decomposition/decomposition.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <random>

namespace zenk {
namespace {

// Checks how rule lines are found on a page, how they are joined into tables with cells, and how
// two lists of rules are merged. Some tests draw a page, let DecompSearchLines leave its lines in
// the CPage, and then call FindGriddedTables, which adds table zones made from those lines. Others
// put the lines in themselves, with or without a picture to go with them, so that a failure points
// to the table step alone. TableParse works the other way round: the zones are there first and get
// their cells from the lines.
void fill(CImage& image, i32 left, i32 top, i32 right, i32 bottom) {
  const tagRECT area{left, top, right, bottom};
  image.SetRect(&area);
}

// Rows of letter-like strokes, 300 dpi.
void draw_text(CImage& image, i32 left, i32 right, i32 top, i32 bottom) {
  // The fixed seed gives the same strokes on each run, so a failure can be repeated.
  std::minstd_rand random(3);
  for (i32 y = top; y < bottom; y += 50)
    for (i32 x = left; x < right; x += 21) {
      const u32 letter = static_cast<u32>(random()) >> 4;
      // About one place in six stays empty, like the space between words.
      if (letter % 6 == 0) continue;
      // A letter is a stem of 4 x 21 on a foot 15 wide. Multiples of 3 get a stem 9 pixels taller,
      // odd ones a second stem at the right.
      fill(image, x, letter % 3 ? y : y - 9, x + 4, y + 21);
      fill(image, x, y + 17, x + 15, y + 21);
      if (letter % 2) fill(image, x + 11, y, x + 15, y + 21);
    }
}

// Anything that is not level is marked vertical, so it serves only for lines along the axes.
RLINE line(i32 x1, i32 y1, i32 x2, i32 y2) {
  RLINE result;
  result.x1 = x1, result.y1 = y1, result.x2 = x2, result.y2 = y2;
  result.width = 3;
  result.flags = y1 == y2 ? RLINE_HORIZONTAL : RLINE_VERTICAL;
  return result;
}
// The ends are compared in order, each with 5 pixels to spare for both directions together. A line
// with its ends swapped would not match.
bool same_place(const RLINE& a, const RLINE& b) {
  return std::abs(a.x1 - b.x1) + std::abs(a.y1 - b.y1) <= 5 && std::abs(a.x2 - b.x2) + std::abs(a.y2 - b.y2) <= 5 &&
         std::abs(a.width - b.width) <= 1 && a.flags == b.flags;
}

TEST(DecompositionTest, FindsTheRulesAndTheTableOfAPage) {
  std::vector<RLINE> drawn = {line(100, 100, 1500, 100), line(1650, 300, 1650, 1900)};
  drawn.push_back(line(100, 327, 500, 327));  // an underline, two pixels below its letters
  for (i32 y = 1200; y <= 1500; y += 100) drawn.push_back(line(200, y, 1100, y));
  // Four rules each way, at x = 200, 500, 800 and 1100, make three columns of three rows.
  for (i32 x = 200; x <= 1100; x += 300) drawn.push_back(line(x, 1200, x, 1500));

  auto* image = new CImage;
  ASSERT_TRUE(image->Create(1800, 2000, 1));
  draw_text(*image, 100, 1500, 300, 1100);
  for (i32 row = 0; row < 3; ++row)
    for (i32 column = 0; column < 3; ++column)
      draw_text(*image, 220 + 300 * column, 420 + 300 * column, 1240 + 100 * row, 1260 + 100 * row);
  // A headline: its stems are as long as short rules.
  for (i32 x = 150; x < 1200; x += 160) fill(*image, x, 1600, x + 16, 1730), fill(*image, x, 1700, x + 110, 1716);
  for (const RLINE& l : drawn) {
    const bool flat = l.flags == RLINE_HORIZONTAL;
    // Three pixels thick with the line in the middle: a level rule at y = 100 fills rows 99 to
    // 101, as right and bottom are not part of the area. This agrees with the width of 3 that
    // line() sets.
    fill(*image, l.x1 - !flat, l.y1 - flat, l.x2 + 2 * !flat, l.y2 + 2 * flat);
  }

  CPage page;
  page.Attach(IMAGE_PAGE_PARSE, image);
  ASSERT_EQ(DecompSearchLines(page, 0, nullptr), ERR_OK);
  // The exact count matters as much as the search below: a stem of the headline or a stroke of a
  // letter taken for a rule would pass there, but not here.
  EXPECT_EQ(page.LineCount(), static_cast<int>(drawn.size()));
  for (const RLINE& expected : drawn) {
    bool found = false;
    for (int i = 0; i < page.LineCount(); ++i) found = found || same_place(page.Line(i), expected);
    EXPECT_TRUE(found) << expected.x1 << " " << expected.y1 << " " << expected.x2 << " " << expected.y2;
  }

  ASSERT_EQ(FindGriddedTables(page, 0x40404, true), ERR_OK);
  ASSERT_EQ(page.OCRZoneCount(), 1);
  const CZone& zone = page.OCRZone(0);
  EXPECT_EQ(zone.type, WT_TABLE);
  EXPECT_NEAR(zone.rect.left, 200, 3);
  EXPECT_NEAR(zone.rect.bottom, 1500, 3);
  ASSERT_EQ(zone.table->GetCellNumber(), 9);
  CELL_INFO cell;
  // Cells are numbered row by row from 0, so 5 is 1 * 3 + 2. Its rectangle counts from the corner
  // of the table: left is 800 - 200 = 600 and top 1300 - 1200 = 100.
  ASSERT_TRUE(zone.table->GetCellInfo(5, cell));  // second row, last column
  EXPECT_NEAR(cell.rect.left, 600, 4);
  EXPECT_NEAR(cell.rect.top, 100, 4);
  EXPECT_NEAR(cell.rect.right, 900, 4);
  EXPECT_EQ(cell.side_style[0], 1);

  CPage without_image;
  EXPECT_EQ(DecompSearchLines(without_image, 0, nullptr), ERR_NO_IMAGE);
}

// A page of 150 dpi that was scanned askew and set straight: thin rules run in steps and break at some of them, each
// at places of its own, and letters stand on them. The head of the table is one cell; its text crosses a column's edge.
TEST(DecompositionTest, FindsTablesWhoseRulesRunInSteps) {
  constexpr i32 ROWS = 12, COLUMNS = 4, HEIGHT = 62, WIDTH = 260, LEFT = 200, TOP = 300, STEP = 57, GAP = 8;
  auto* image = new CImage;
  ASSERT_TRUE(image->Create(1500, 1300, 1));
  // Draws a rule in pieces of 57 pixels, each shifted by -1, 0 or 1, and leaves out the first 8
  // pixels of every odd piece. The count starts at at / HEIGHT, so neighbours break at different
  // places: the rule at 300 starts with step 4 and is whole there, the one at 362 starts with step
  // 5 and a gap.
  const auto draw_rule = [&](i32 at, i32 from, i32 to, bool vertical) {
    i32 place = from;
    for (i32 step = at / HEIGHT; place < to; ++step) {
      const i32 end = std::min(place + STEP, to), low = at + step % 3 - 1, first = step % 2 ? place + GAP : place;
      vertical ? fill(*image, low, first, low + 2, end) : fill(*image, first, low, end, low + 2);
      place = end;
    }
  };
  for (i32 row = 0; row <= ROWS; ++row) draw_rule(TOP + row * HEIGHT, LEFT, LEFT + COLUMNS * WIDTH, false);
  for (i32 column = 0; column <= COLUMNS; ++column) {
    const bool is_frame = column % COLUMNS == 0;
    // The inner rules start one row lower than the frame, which makes the first row a single cell.
    draw_rule(LEFT + column * WIDTH, TOP + (is_frame ? 0 : HEIGHT), TOP + ROWS * HEIGHT, true);
  }
  for (i32 row = 0; row < ROWS; ++row)
    for (i32 column = 0; column < COLUMNS; ++column) {
      const i32 x = LEFT + column * WIDTH, baseline = TOP + (row + 1) * HEIGHT;
      // The range is one pixel high, so just one row of letters is drawn; they are 21 high and end
      // right at the rule. In the head they run to x + 290, beyond the column's width of 260.
      draw_text(*image, x + 100, x + (row ? 240 : 290), baseline - 21, baseline - 20);
    }

  CPage page;
  page.Attach(IMAGE_PAGE_PARSE, image);
  ASSERT_EQ(DecompSearchLines(page, 0, nullptr), ERR_OK);
  ASSERT_EQ(FindGriddedTables(page, 0x40404, true), ERR_OK);
  ASSERT_EQ(page.OCRZoneCount(), 1);
  // One cell for the head and 11 rows of 4, so 45.
  EXPECT_EQ(page.OCRZone(0).table->GetCellNumber(), 1 + (ROWS - 1) * COLUMNS);
}

// Boxes of a form, 60 pixels apart. Running text beside them has lines of its own.
TEST(DecompositionTest, LabelsBelongToTheBoxesBesideThem) {
  for (const bool has_labels : {true, false}) {
    CPage page;
    auto* image = new CImage;
    ASSERT_TRUE(image->Create(1200, 800, 1));
    page.Attach(IMAGE_PAGE_PARSE, image);
    for (i32 row = 0; row < 6; ++row) {
      const i32 top = 200 + 60 * row, bottom = top + 50;
      for (const RLINE& side : {line(500, top, 900, top), line(500, bottom, 900, bottom), line(500, top, 500, bottom),
                                line(900, top, 900, bottom)}) {
        page.InsertLine(page.LineCount(), side);
        fill(*image, side.x1, side.y1, side.x2 + 2, side.y2 + 2);
      }
      // One line of text for each box, at the same distance of 60. The labels grow longer, from x
      // = 260 to 410 at the right, but the last still ends well before the boxes at 500.
      if (has_labels) draw_text(*image, 200, 260 + 30 * row, top + 15, top + 16);
    }
    // These rows are 50 apart, not 60, so they do not keep step with the boxes.
    if (!has_labels) draw_text(*image, 200, 460, 150, 700);
    ASSERT_EQ(FindGriddedTables(page, 0x40404, true), ERR_OK);
    ASSERT_EQ(page.OCRZoneCount(), 1);
    EXPECT_NEAR(page.OCRZone(0).rect.left, has_labels ? 200 : 500, 5);
    // With labels there is an edge at their left and one at each side of the boxes; without, just
    // the two sides.
    EXPECT_EQ(page.OCRZone(0).table->column_edges().size(), has_labels ? 3u : 2u);
  }
}

TEST(DecompositionTest, TablesAreClosedRectangles) {
  // A frame of 400 x 300 with one rule across and two down; what is left out or added makes the cases.
  const RLINE top = line(100, 100, 500, 100), bottom = line(100, 400, 500, 400), left = line(100, 100, 100, 400),
              right = line(500, 100, 500, 400), across = line(100, 200, 500, 200), down = line(300, 100, 300, 400),
              short_down = line(200, 200, 200, 400), tail = line(500, 400, 900, 400);
  struct Row {
    const char* name;
    std::vector<RLINE> lines;
    int cells;  // 0: no table
  };
  // Open sides are accepted if the ends of the rules nearly agree: 4 pixels off still makes a
  // table, 100 pixels off does not. With all sides open, the outer cells count too: three rules
  // across and one down give 4 x 2 = 8.
  const Row rows[] = {
      {"no lines", {}, 0},
      {"frame", {top, bottom, left, right}, 0},
      {"two by two", {top, bottom, left, right, across, down}, 4},
      {"one cell above two", {top, bottom, left, right, across, short_down}, 3},
      {"open at the right", {top, bottom, left, across, down}, 0},
      {"open on both sides",
       {line(100, 100, 500, 100), line(104, 200, 500, 200), line(100, 400, 496, 400), line(300, 100, 300, 400)},
       4},
      {"open on all sides",
       {line(100, 200, 500, 200), line(100, 250, 500, 250), line(100, 300, 500, 300), line(300, 100, 300, 400)},
       8},
      {"axes", {line(100, 250, 500, 250), line(300, 100, 300, 400), line(100, 300, 500, 300)}, 0},
      {"open, with ragged ends",
       {line(200, 100, 500, 100), line(100, 200, 400, 200), line(10, 400, 600, 400), line(300, 100, 300, 400)},
       0},
      {"columns of a newspaper", {line(100, 100, 500, 100), line(100, 2000, 500, 2000), line(300, 100, 300, 2000)}, 0},
      {"a rule goes on", {top, bottom, left, right, across, down, tail}, 4},
      {"letters touch the frame", {top, bottom, line(100, 80, 100, 400), right, across, line(300, 80, 300, 400)}, 4},
      {"a framed text right below",
       {top, bottom, left, right, across, down, line(150, 402, 450, 402), line(150, 600, 450, 600),
        line(150, 402, 150, 600), line(450, 402, 450, 600)},
       4},
      {"a corner without a cell", {line(300, 100, 500, 100), bottom, line(100, 200, 100, 400), right, across, down}, 0},
      {"one cell with the shape of a T",
       {top, line(100, 100, 100, 200), line(500, 100, 500, 200), line(100, 200, 200, 200), line(400, 200, 500, 200),
        short_down, line(400, 200, 400, 400), line(200, 400, 400, 400)},
       0},
      {"rules without columns", {top, bottom, across}, 0},
      {"a box for each letter",
       {top, bottom, left, right, line(200, 100, 200, 400), down, line(400, 100, 400, 400)},
       0},
      {"a frame in a frame",
       {top, bottom, left, right, line(100, 115, 500, 115), line(100, 385, 500, 385), line(115, 100, 115, 400),
        line(485, 100, 485, 400)},
       0},
  };
  for (const Row& row : rows) {
    SCOPED_TRACE(row.name);
    CPage page;
    for (const RLINE& l : row.lines) page.InsertLine(-1, l);
    EXPECT_EQ(FindGriddedTables(page, 0x40404, true), ERR_OK);
    // The comparison yields 0 or 1, so no case may give more than one zone, not even a table with
    // a framed text below it.
    ASSERT_EQ(page.OCRZoneCount(), row.cells > 0);
    EXPECT_EQ(row.cells > 0 ? page.OCRZone(0).table->GetCellNumber() : 0, row.cells);
  }
}

// Its edge passes for the uppermost rule.
TEST(DecompositionTest, TablesKeepTheirDarkFirstRow) {
  auto* image = new CImage;
  ASSERT_TRUE(image->Create(600, 600, 1));
  fill(*image, 100, 120, 501, 201);
  CPage page;
  page.Attach(IMAGE_PAGE_PARSE, image);
  for (const i32 y : {200, 300, 400}) page.InsertLine(-1, line(100, y, 500, y));
  for (const i32 x : {100, 300, 500}) page.InsertLine(-1, line(x, 200, x, 400));
  ASSERT_EQ(FindGriddedTables(page, 0x40404, true), ERR_OK);
  ASSERT_EQ(page.OCRZoneCount(), 1);
  // The lines alone span 200 to 400, two rows of two cells. The dark bar above them moves the top
  // to 120 and adds a third row, hence 6 cells.
  EXPECT_EQ(page.OCRZone(0).rect, (tagRECT{100, 120, 500, 400}));
  EXPECT_EQ(page.OCRZone(0).table->GetCellNumber(), 6);
}

// The gap between them is no wider than those that rules have where they are worn.
TEST(DecompositionTest, TablesCloseTogetherStayApart) {
  auto* image = new CImage;
  ASSERT_TRUE(image->Create(1000, 600, 300, 300, 1));
  CPage page;
  page.Attach(IMAGE_PAGE_PARSE, image);
  for (const i32 y : {100, 200, 300, 400}) {
    fill(*image, 100, y, 481, y + 2), fill(*image, 510, y, 901, y + 2);
    // The line in the list runs through from 100 to 900, while the picture has a gap from 481 to
    // 510. Only the picture can tell that there are two tables.
    page.InsertLine(-1, line(100, y, 900, y));
  }
  for (const i32 x : {100, 300, 480, 510, 700, 900}) {
    fill(*image, x, 100, x + 2, 401);
    page.InsertLine(-1, line(x, 100, x, 400));
  }
  ASSERT_EQ(FindGriddedTables(page, 0x40404, true), ERR_OK);
  ASSERT_EQ(page.OCRZoneCount(), 2);
  for (const int i : {0, 1}) EXPECT_EQ(page.OCRZone(i).table->GetCellNumber(), 6);
}

TEST(DecompositionTest, TableZonesGetTheirCells) {
  CPage page;
  // The rules stick out of the zone, by 10 pixels at the sides and 20 at the bottom, and must
  // still divide it: one cell above 250 and two below.
  page.InsertLine(-1, line(90, 250, 510, 250));
  page.InsertLine(-1, line(300, 250, 300, 420));
  CZone zone;
  zone.type = WT_TABLE;
  zone.AddRect(100, 100, 500, 400);
  ASSERT_TRUE(page.InsertOCRZone(0, zone));
  zone.SetRects(std::vector<tagRECT>{{600, 100, 800, 400}});
  ASSERT_TRUE(page.InsertOCRZone(1, zone));
  ASSERT_EQ(TableParse(page, false), ERR_OK);
  EXPECT_EQ(page.OCRZone(0).table->GetCellNumber(), 3);
  // No rule crosses the second zone, so the whole of it is one cell.
  EXPECT_EQ(page.OCRZone(1).table->GetCellNumber(), 1);
}

// Nobody draws a zone to the pixel.
TEST(DecompositionTest, TablesInZonesWithRoomAround) {
  for (const bool framed : {true, false})
    for (const i32 room : {-6, 0, 6, 16, 40, 90}) {
      if (!framed && room > 16) continue;  // then there may be a row outside the rules
      CPage page;
      for (i32 row = 0; row <= 5; ++row)
        if (framed || row % 5) page.InsertLine(-1, line(100, 100 + 60 * row, 700, 100 + 60 * row));
      for (i32 column = 0; column <= 3; ++column)
        if (framed || column % 3) page.InsertLine(-1, line(100 + 200 * column, 100, 100 + 200 * column, 400));
      CZone zone;
      zone.type = WT_TABLE;
      zone.AddRect(100 - room, 100 - room, 700 + room, 400 + room);
      ASSERT_TRUE(page.InsertOCRZone(0, zone));
      ASSERT_EQ(TableParse(page, false), ERR_OK);
      EXPECT_EQ(page.OCRZone(0).table->GetCellNumber(), 15) << room << (framed ? ", framed" : ", open");
    }
}

TEST(DecompositionTest, MergingKeepsEachRuleOnce) {
  const std::vector<RLINE> a = {line(700, 0, 700, 300), line(100, 500, 900, 500)};
  const std::vector<RLINE> b = {line(200, 502, 800, 502), line(100, 300, 400, 300), line(600, 498, 1400, 498)};
  std::vector<RLINE> merged;
  // Five rules go in and four come out: the one at 502 lies within the one at 500, two pixels off,
  // and is dropped. The one at 498 shares only 600 to 900 with it and stays.
  ASSERT_EQ(MergeLines(a, b, merged), 4);
  // The result is in an order of its own, level rules from top to bottom and then the vertical
  // one, though that came first in a.
  EXPECT_EQ(merged[0].y1, 300);
  EXPECT_EQ(merged[1].y1, 498);  // half of it is new
  EXPECT_EQ(merged[2].y1, 500);
  EXPECT_EQ(merged[3].x1, 700);
}

}  // namespace
}  // namespace zenk
