// Pictures inside text get letters of their own.
#include "Orvel/finish/picture_placeholders.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "Core/ocrclass/records/region.h"

namespace zenk {
namespace {

struct PicturePlaceholders : testing::Test {
  CPage page;

  void add_zone(i32 type, std::shared_ptr<CTable> table = nullptr) {
    CZone zone;
    zone.type = type;
    zone.rect = {100, 100, 900, 300}, zone.rects = {zone.rect};
    zone.table = std::move(table);
    page.InsertOCRZone(page.OCRZoneCount(), zone);
  }
  // Every letter gets the same top and height, so all of them stand in one line and tests vary
  // just the horizontal place, the cell and the marks.
  void add_letter(u16 code, i32 left, i32 width, u32 cell = 0, u32 marks = 0) {
    LETTER letter;
    letter.left = static_cast<u16>(left), letter.top = 120, letter.width = static_cast<u16>(width), letter.height = 30;
    letter.code = code, letter.cell = cell, letter.marks = static_cast<u16>(marks);
    page.GetLetters().AddLetter(&letter);
  }
  std::u16string codes() {
    std::u16string text;
    for (const LETTER& letter : page.GetLetters().letters()) text += static_cast<char16_t>(letter.code);
    return text;
  }
};

void set_picture(POLY_REGN& region, const I2BOX& box) {
  vect_set_box(region, box);
  region.type = PICTURE_REGN;
}

TEST_F(PicturePlaceholders, APictureBetweenWordsSplitsTheirSpace) {
  add_zone(WT_FLOW);
  add_letter('a', 110, 20, 0, MARK_WORD_END);
  // The space runs from 130 to 230 and the picture from 150 to 200, which leaves blank on both
  // sides. Hence one space turns into a space, the placeholder U+FFFC and another space.
  add_letter(' ', 130, 100);
  add_letter('b', 230, 20, 0, MARK_WORD_END | MARK_LINE_END | MARK_ZONE_END);
  POLY_REGN region;
  set_picture(region, {150, 120, 200, 150});
  EXPECT_TRUE(place_picture_in_flow(page, region));
  EXPECT_EQ(codes(), u"a \uFFFC b");
  // The letter a covers 110 to 130, so a picture starting at 120 overlaps it and is refused.
  set_picture(region, {120, 120, 200, 150});  // touches the word
  EXPECT_FALSE(place_picture_in_flow(page, region));
}

TEST_F(PicturePlaceholders, APictureOverEmptyCellsMergesThem) {
  for (const u8 rule : {0, 2}) {
    // Both rounds share the fixture's page, so zones and letters of the first must go before the
    // second builds its table.
    page.FreeOCRZoneBuffer();
    page.GetLetters().Clear();
    std::vector<CELL_INFO> cells(3);
    for (int i = 0; i < 3; ++i) cells[i].rect = {i * 200, 0, i * 200 + 200, 200};
    // Side 2 of the first cell and side 0 of the second are the same border. Its style is 1 in
    // both rounds, so the width alone decides whether the cells may merge.
    cells[0].side_width[2] = cells[1].side_width[0] = rule;
    cells[0].side_style[2] = cells[1].side_style[0] = 1;
    add_zone(WT_TABLE, std::make_shared<CTable>(cells, std::vector<i32>{0, 200}, std::vector<i32>{0, 200, 400, 600}));
    add_letter('x', 520, 20, 2, MARK_WORD_END | MARK_LINE_END | MARK_CELL_END | MARK_ROW_END | MARK_ZONE_END);
    POLY_REGN region;
    // Cell boxes count from the zone's corner at 100,100. On the page the first two cells
    // therefore span 100 to 500, and the picture from 150 to 450 lies over both but clear of the
    // third, which holds the x.
    set_picture(region, {150, 120, 450, 280});
    EXPECT_EQ(place_picture_in_cell(page, region), rule == 0);
    EXPECT_EQ(page.OCRZone(0).table->GetCellNumber(), rule == 0 ? 2 : 3);
    EXPECT_EQ(codes(), rule == 0 ? u"\uFFFC x" : u"x");
    // Merging two cells into one moves the later ones down by one, so the letter's cell number
    // must go from 2 to 1 with them.
    EXPECT_EQ(page.GetLetters().Last()->cell, rule == 0 ? 1u : 2u);
  }
}

}  // namespace
}  // namespace zenk
