/*
 * Checks how the cells of a tagged PDF become a table on the page. The first test derives a grid
 * from text boxes alone; the others start from a page whose zones and letters match a parsed
 * table, call add_tagged_tables() and look at the zones afterwards. The zones of the cells must
 * give way to one table zone, letters must be renumbered to follow, and rules drawn on the page
 * take precedence over the gaps between texts.
 */
#include "Orvel/zones/tagged_tables.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Engine/tagged/records/tag_records.h"

namespace zenk {
namespace {

// Cells as "left,top-right,bottom".
std::string cells_of(const CTable& table) {
  std::string text;
  for (int i = 0; i < table.GetCellNumber(); ++i) {
    tagRECT rect;
    table.GetCellRect(i, rect);
    text += (i ? " " : "") + std::to_string(rect.left) + ',' + std::to_string(rect.top) + '-' +
            std::to_string(rect.right) + ',' + std::to_string(rect.bottom);
  }
  return text;
}

TEST(TaggedTables, TextsTellTheGrid) {
  const tagRECT area{100, 100, 300, 160};
  // Edges fall midway between neighbouring texts. The left column ends at 140 and the right one
  // starts at 200, giving 170, or 70 from the area's left; the rows end at 110 and start at 150,
  // giving 130, or 30 from its top.
  const std::vector<tagRECT> plain{
      {100, 100, 140, 110}, {200, 100, 260, 110}, {100, 150, 130, 160}, {200, 150, 300, 160}};
  EXPECT_EQ(cells_of(*grid_of_cells(area, plain)), "0,0-70,30 70,0-200,30 0,30-70,60 70,30-200,60");
  // A heading over both columns, and a place without text.
  const std::vector<tagRECT> headed{
      {120, 100, 280, 110}, {100, 120, 140, 130}, {200, 120, 260, 130}, {200, 150, 240, 160}};
  EXPECT_EQ(cells_of(*grid_of_cells(area, headed)), "0,0-200,15 0,15-70,40 70,15-200,40 0,40-70,60 70,40-200,60");
}

// A page with the zones of two cells, and a text before and behind them.
struct TABLE_PAGE {
  CPage page;
  TaggedPdfParse parse;
  TABLE_PAGE() {
    auto* image = new CImage;
    image->Create(1000, 1000, 300, 300, 1);
    page.Attach(IMAGE_PAGE_PARSE, image);
    page.Attach(IMAGE_OCR, image->Clone());
    // The two middle zones share order 2 with the table and carry the cell flag; orders 1 and 3
    // must keep their places around it.
    add_zone({100, 50, 200, 60}, 1, 0);
    add_zone({100, 100, 150, 110}, 2, ZONE_TABLE_CELL);
    add_zone({300, 100, 350, 110}, 2, ZONE_TABLE_CELL);
    add_zone({100, 400, 200, 410}, 3, 0);
    TAG_TABLE& table = parse.tables.emplace_back();
    table.order = 2;
    table.box = {5, 65, 995, 395};
    table.cells = {{1, {100, 100, 150, 110}}, {2, {300, 100, 350, 110}}};
  }
  void add_zone(const tagRECT& rect, i32 order, u32 flags) {
    CZone zone;
    zone.SetRects({{rect}});
    zone.order = order, zone.zflags = flags;
    page.InsertOCRZone(page.OCRZoneCount(), zone);
    LETTER letter;
    letter.left = static_cast<u16>(rect.left), letter.top = static_cast<u16>(rect.top);
    // The zone is already inserted here, so the count less one is its index: the first letter is
    // an a in zone 0.
    letter.width = letter.height = 10, letter.code = static_cast<u16>('a' + page.OCRZoneCount() - 1);
    letter.zone = static_cast<u16>(page.OCRZoneCount() - 1);
    page.GetLetters().AddLetter(&letter);
  }
  std::string zones_of_letters() {
    std::string zones;
    for (const LETTER& letter : page.GetLetters().letters()) zones += std::to_string(letter.zone);
    return zones;
  }
};

TEST(TaggedTables, CellsBecomeOneZone) {
  TABLE_PAGE p;
  add_tagged_tables(p.parse, p.page);
  ASSERT_EQ(p.page.OCRZoneCount(), 3);
  // The letters of both cells now point to zone 1, and the text behind the table moves from zone 3
  // to 2.
  EXPECT_EQ(p.zones_of_letters(), "0112");
  const CZone& zone = p.page.OCRZone(1);
  EXPECT_EQ(zone.type, WT_TABLE);
  // The zone is the union of the two cell texts, not the much larger box of the tag. Its column
  // edge lies midway between 150 and 300, at 225, which is 125 from the left.
  EXPECT_EQ(zone.rect, (tagRECT{100, 100, 350, 110}));
  EXPECT_EQ(cells_of(*zone.table), "0,0-125,10 125,0-250,10");
}

TEST(TaggedTables, AFrameBelongsToTheTableAndANeighboursRuleDoesNot) {
  TABLE_PAGE p;
  const auto add_rule = [&p](i32 x1, i32 y1, i32 x2, i32 y2) {
    p.page.InsertLine(-1, {.x1 = x1,
                           .y1 = y1,
                           .x2 = x2,
                           .y2 = y2,
                           .flags = static_cast<u16>(y1 == y2 ? RLINE_HORIZONTAL : RLINE_VERTICAL)});
  };
  for (const i32 y : {90, 120}) add_rule(90, y, 500, y);
  for (const i32 x : {90, 290, 500}) add_rule(x, 90, x, 120);
  // This rule lies just 10 pixels below the frame. Were it taken as part of the table, the bottom
  // would pass the expected 121, one beyond the frame's lower rule.
  add_rule(200, 130, 300, 130);
  add_tagged_tables(p.parse, p.page);
  const CZone& zone = p.page.OCRZone(1);
  EXPECT_EQ(zone.rect.left, 90);
  EXPECT_EQ(zone.rect.bottom, 121);
  EXPECT_GE(zone.rect.right, 500);
  ASSERT_EQ(zone.table->GetCellNumber(), 2);
  // The middle rule at 290 is 200 from the left edge at 90; the midpoint between the texts, 225,
  // would give 135.
  EXPECT_EQ(zone.table->column_edges()[1], 200) << "at the rule, not between the texts";
}

}  // namespace
}  // namespace zenk
