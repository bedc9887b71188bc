// Two rules side by side are one double rule.
#include "Engine/linevote/double_lines.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"

namespace zenk {
namespace {

RLINE line(i32 x1, i32 y1, i32 x2, i32 y2, u16 flags = 0) {
  RLINE result;
  result.x1 = x1, result.y1 = y1, result.x2 = x2, result.y2 = y2, result.width = 4;
  // The longer extent decides the direction, and a tie counts as vertical.
  result.flags = static_cast<u16>((x2 - x1 > y2 - y1 ? RLINE_HORIZONTAL : RLINE_VERTICAL) | flags);
  return result;
}

TEST(DoubleLines, AreTwoThatRunSideBySide) {
  CPage page;
  auto* image = new CImage;
  ASSERT_TRUE(image->Create(2000, 2000, 1));
  page.Attach(IMAGE_PAGE_PARSE, image);
  for (const i32 y : {100, 110, 118}) page.InsertLine(-1, line(100, y, 900, y));  // of three, two are one
  page.InsertLine(-1, line(100, 300, 900, 300));
  page.InsertLine(-1, line(100, 310, 700, 310));  // ends too early
  page.InsertLine(-1, line(1000, 100, 1000, 900));
  page.InsertLine(-1, line(1012, 100, 1014, 900));
  page.InsertLine(-1, line(1500, 100, 1500, 900));
  // Equally close to its neighbour as the pairs that merge, but marked as the side of a frame, so
  // it stays separate.
  page.InsertLine(-1, line(1510, 100, 1510, 900, RLINE_FRAME_SIDE));
  merge_double_lines(page);
  // Nine rules went in and two pairs became one each: those at y 100 and 110, and those at x 1000
  // and 1012.
  ASSERT_EQ(page.LineCount(), 7);
  EXPECT_EQ(+page.Line(0).style, 2u);  // a copy: the record is packed, and nothing may refer to its field
  EXPECT_EQ(page.Line(0).y1, 105);
  // The merged rule reaches from outer edge to outer edge: 10 between the centres plus the width
  // of 4.
  EXPECT_EQ(page.Line(0).width, 14);
  EXPECT_EQ(page.Line(1).y1, 118);
  EXPECT_EQ(+page.Line(4).style, 2u);
  // Ends are averaged: (1000 + 1014) / 2.
  EXPECT_EQ(page.Line(4).x2, 1007);
  delete_styled_lines(page);  // upright ones carry the flag of sides, too
  EXPECT_EQ(page.LineCount(), 4);
}

TEST(DoubleLines, RulesOfRegionsAreCounted) {
  POLY_REGN region;
  auto* inner = new POLY_REGN;
  region.children.append_at_end(inner);
  const auto add = [](POLY_REGN& to, F4COORD from, F4COORD end) {
    auto* part = new ZONE_PART;
    part->p1 = from, part->p2 = end, part->thickness = 3.6f;
    to.rule_parts.append_at_end(part);
  };
  add(region, {10.7f, 20}, {90, 20});
  add(*inner, {10, 20}, {10, 90});
  add(*inner, {30, 20}, {80, 20});
  // Starts at 1 to show that the counts are added to and not reset: 1 + 2 horizontal ones, one of
  // them in the child region.
  i32 horizontal = 1, vertical = 0;
  count_tree_segments(region, horizontal, vertical);
  EXPECT_EQ(horizontal, 3);
  EXPECT_EQ(vertical, 1);
  const std::vector<RLINE> rows = collect_horizontal_segments(region);
  ASSERT_EQ(rows.size(), 2u);
  // Fractions are cut off, not rounded: 10.7 becomes 10, and the thickness of 3.6 becomes 3.
  EXPECT_EQ(rows[0].x1, 10);
  EXPECT_EQ(rows[0].width, 3);
}

}  // namespace
}  // namespace zenk
