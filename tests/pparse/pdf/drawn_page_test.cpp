// The passes over a drawn page's lines and regions.
#include <gtest/gtest.h>

#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/pdf/join_graphics.h"
#include "Engine/pparse/pdf/page_background.h"
#include "Engine/pparse/pdf/retype_regions.h"
#include "Engine/pparse/pdf/zone_regions.h"
#include "Engine/pparse/rules/page_line_merging.h"

namespace zenk {
namespace {

// Fixture with an empty page of 2500 x 3500, held both as a region tree and as a list of lines.
// The helpers fill either one, and a test then runs a single pass on it.
struct DrawnPage : testing::Test {
  POLY_LIST tree;
  // The tree must be declared before this reference, because the initialiser appends to it. The
  // tree owns the region from then on.
  POLY_REGN& root = [this]() -> POLY_REGN& {
    POLY_REGN* region = region_of_box({0, 0, 2500, 3500}, CONT_REGN).release();
    tree.append_at_end(region);
    return *region;
  }();
  CPage page;

  static POLY_REGN& add(POLY_BASE& parent, REGION_TYPE type, const I2BOX& box) {
    POLY_REGN* region = region_of_box(box, type).release();
    poly_add_child(parent, region);
    return *region;
  }
  // The outline counts as solid, with an area equal to its box, and belongs to the parent it is
  // added to.
  static POLY_STEP& mark(POLY_BASE& parent, const I2BOX& box) {
    auto* outline = new POLY_STEP;
    outline->box = box;
    outline->area = box.width() * box.height();
    poly_add_child(parent, outline);
    return *outline;
  }
  static void add_rule(POLY_REGN& region, const I2BOX& box) {
    auto* rule = new ZONE_PART;
    // The rule runs along the middle of its box: rows 93 to 95 put both ends at y = 94 with a
    // thickness of 2.
    const f32 middle = static_cast<f32>(box.y0 + box.y1) / 2;
    rule->box = box;
    rule->p1 = {static_cast<f32>(box.x0), middle}, rule->p2 = {static_cast<f32>(box.x1), middle};
    rule->length = static_cast<f32>(box.width()), rule->thickness = static_cast<f32>(box.height());
    rule->kind = PART_HORIZONTAL;
    region.rule_parts.append_at_end(rule);
  }
  std::vector<u32> types() const {
    std::vector<u32> found;
    // Outlines among the children are skipped, so the result lists just the regions directly below
    // the root, in their order.
    for (const POLY_BASE* child : root.children)
      if (const POLY_REGN* region = as_region(child)) found.push_back(region->type);
    return found;
  }
  // The coordinates are those of the centre line, and equal y values make it horizontal. Index -1
  // adds the line behind the others, which lets tests read lines back by the order they were
  // added.
  void add_line(i32 x1, i32 y1, i32 x2, i32 y2, u16 width = 3) {
    page.InsertLine(-1, {.x1 = x1,
                         .y1 = y1,
                         .x2 = x2,
                         .y2 = y2,
                         .width = width,
                         .flags = y1 == y2 ? RLINE_HORIZONTAL : RLINE_VERTICAL});
  }
};

TEST_F(DrawnPage, PiecesOfALineJoin) {
  // Each second line meets one from 100 to 500 at y = 100. The cases sit on both sides of the
  // limits at 300 dpi: rows 5 apart join but 6 do not, a gap of 14 is bridged but 15 is not, and
  // an overlap of 3 is already too much.
  const struct {
    const char* what;
    RLINE second;
    int lines;
  } cases[] = {
      {"close rows", {.x1 = 510, .y1 = 105, .x2 = 900, .y2 = 105}, 1},
      {"rows too far apart", {.x1 = 510, .y1 = 106, .x2 = 900, .y2 = 106}, 2},
      {"a gap that is bridged", {.x1 = 514, .y1 = 100, .x2 = 900, .y2 = 100}, 1},
      {"a wide gap", {.x1 = 515, .y1 = 100, .x2 = 900, .y2 = 100}, 2},
      {"too much in common", {.x1 = 497, .y1 = 100, .x2 = 900, .y2 = 100}, 2},
      {"one in front", {.x1 = 20, .y1 = 100, .x2 = 95, .y2 = 100}, 1},
  };
  for (const auto& c : cases) {
    // Index -1 removes all lines, so a case does not inherit those of the one before.
    page.DeleteLine(-1);
    add_line(100, 100, 500, 100);
    page.InsertLine(-1, c.second);
    drawn_lines::merge_line_pieces(page, 300);
    EXPECT_EQ(page.LineCount(), c.lines) << c.what;
  }
  // A chain of dashes is one line, in whatever order they come.
  page.DeleteLine(-1);
  // Dashes of 45 at a pitch of 50 leave gaps of 5. The first two added, 4 and 0, are too far apart
  // to join until those between them are taken in. The last dash ends at 4 * 50 + 45 = 245.
  for (const i32 i : {4, 0, 2, 1, 3}) add_line(i * 50, 200, i * 50 + 45, 200);
  drawn_lines::merge_line_pieces(page, 300);
  ASSERT_EQ(page.LineCount(), 1);
  EXPECT_EQ(page.Line(0).x1, 0);
  EXPECT_EQ(page.Line(0).x2, 245);
}

TEST_F(DrawnPage, LinesSideBySideAreDouble) {
  // The upright is added first to show that the pass reorders lines. The pair at 100 and 112
  // becomes one line at their middle, 106, whose width spans both: 12 between the centres plus 3
  // for the line width makes 15.
  add_line(400, 50, 400, 900);
  add_line(100, 112, 800, 112);
  add_line(100, 100, 800, 100);
  drawn_lines::make_double_lines(page);
  ASSERT_EQ(page.LineCount(), 2);
  EXPECT_EQ(+page.Line(0).style, 2u);
  EXPECT_EQ(page.Line(0).y1, 106);
  EXPECT_EQ(page.Line(0).width, 15);
  EXPECT_EQ(page.Line(1).y2, 900);  // upright ones come last
}

TEST_F(DrawnPage, LineEndsReachTheLineAcross) {
  add_line(100, 100, 800, 100, 6);
  // The rule is 6 wide around y = 100 and so reaches down to about 103, just short of this
  // upright's start at 104. The near end is pulled up to 99, while the far end meets nothing and
  // stays at 900.
  add_line(400, 104, 400, 900, 3);
  drawn_lines::snap_line_ends(PIXELS(), page, tree);
  EXPECT_EQ(page.Line(1).y1, 99);
  EXPECT_EQ(page.Line(1).y2, 900);
}

TEST_F(DrawnPage, SidesOfBoxesAreLines) {
  add(root, BOX_REGN, {100, 100, 500, 400});
  add_line(101, 99, 499, 99);
  add_line(101, 200, 499, 200);
  drawn_lines::add_box_sides(page, tree);
  // Four sides join the two lines already there. The line one pixel above the top edge does not
  // stand in for that side.
  EXPECT_EQ(page.LineCount(), 6);
  EXPECT_EQ(+page.Line(0).kind, 5u);
  EXPECT_EQ(+page.Line(1).kind, 0u);
}

TEST_F(DrawnPage, StripesAreNoRules) {
  const auto marked = [this](int bars, i32 pitch) {
    poly_delete_children(root.children);
    // Bars 3 high at a pitch of 8 leave 5 white rows between them. The first bar's flag is taken
    // as the verdict on the whole stack.
    for (int i = 0; i < bars; ++i) mark(root, {100, 100 + i * pitch, 400, 103 + i * pitch});
    mark_stripes(tree, PIXELS());
    return poly_test_flag(*root.children.front(), POLY_NOTRULE);
  };
  EXPECT_TRUE(marked(12, 8));
  EXPECT_FALSE(marked(9, 8));    // too few
  EXPECT_FALSE(marked(12, 60));  // the lines of a form
}

TEST_F(DrawnPage, CellsAreADrawingOrBoxes) {
  for (const int cells : {6, 7}) {
    poly_delete_children(root.children);
    POLY_REGN& group = add(root, CONT_TABLE_REGN, {100, 100, 1000, 200});
    // The cells touch, each 100 wide. Up to six become boxes directly below the root in place of
    // their group, and a seventh turns the whole into one drawing.
    for (int i = 0; i < cells; ++i) add(group, CELL_REGN, {100 + i * 100, 100, 200 + i * 100, 200});
    retype_cells(tree, 0x40404);
    const std::vector<u32> boxes(6, BOX_REGN), drawing{GRAPHIC_REGN};
    EXPECT_EQ(types(), cells == 6 ? boxes : drawing);
  }
}

TEST_F(DrawnPage, BarsMakeADrawing) {
  for (const int bars : {3, 4}) {
    poly_delete_children(root.children);
    // The bars share their left edge at 100 and shrink by 50 each time: 500, 450, 400 and then 350
    // wide, with 20 rows between them. Three remain boxes, the fourth makes the stack one drawing.
    for (int i = 0; i < bars; ++i) add(root, BOX_REGN, {100, 100 + i * 60, 600 - i * 50, 140 + i * 60});
    retype_box_stacks(page, tree);
    EXPECT_EQ(types(), bars == 3 ? std::vector<u32>(3, BOX_REGN) : std::vector<u32>{GRAPHIC_REGN});
  }
}

TEST_F(DrawnPage, AreasOfAChartMakeADrawing) {
  poly_set_color(root, 1);
  // Like the columns of a chart, these areas stand on one baseline at 800 with tops at 700, 500
  // and 300. Their colour differs from the root's. Together they span 100 to 630 across and 300 to
  // 800 down, which is the box expected below.
  for (const i32 x : {100, 300, 500}) poly_set_color(add(root, BOX_REGN, {x, 800 - x, x + 130, 800}), 2);
  poly_set_color(add(root, BOX_REGN, {1000, 700, 1200, 800}), 2);  // alone
  for (const i32 y : {1000, 1200, 1400}) {
    POLY_REGN& panel = add(root, BOX_REGN, {100, y, 900, y + 180});
    poly_set_color(panel, 2);
    // The text inside keeps these panels boxes, although they too are coloured alike and stacked
    // closely.
    add(panel, TEXT_REGN, {120, y + 20, 800, y + 150});
  }
  join_plain_areas(tree);
  EXPECT_EQ(types(), (std::vector<u32>{BOX_REGN, BOX_REGN, BOX_REGN, BOX_REGN, GRAPHIC_REGN}));
  EXPECT_EQ(root.children.back()->box, I2BOX(100, 300, 630, 800));
}

TEST_F(DrawnPage, PiecesOfAFigureJoin) {
  add(root, GRAPHIC_REGN, {100, 100, 400, 400});
  // Five pixels part this piece from the first, so they join. The box below is just as near but
  // holds text, and so stays a region of its own.
  add(root, GRAPHIC_REGN, {405, 100, 700, 400});
  POLY_REGN& box = add(root, BOX_REGN, {100, 405, 700, 500});
  add(box, TEXT_REGN, {120, 420, 680, 480});
  join_graphics(tree);
  EXPECT_EQ(types(), (std::vector<u32>{GRAPHIC_REGN, BOX_REGN}));
  EXPECT_EQ(root.children.front()->box, I2BOX(100, 100, 700, 400));
}

TEST_F(DrawnPage, ARuleAboveAFigureIsPartOfIt) {
  for (const i32 gap : {7, 15}) {
    poly_delete_children(root.children);
    // The fixture lives through both rounds, so the rule that the first one might leave must go
    // too.
    root.rule_parts.delete_all();
    const POLY_REGN& figure = add(root, GRAPHIC_REGN, {100, 100, 700, 400});
    // At a gap of 7 the rule covers rows 93 to 95, and the figure grows up to 93 and takes it from
    // the root. At 15 it covers 85 to 87 and both stay as they were.
    add_rule(root, {100, 100 - gap, 700, 102 - gap});
    join_graphics(tree);
    EXPECT_EQ(figure.box.y0, gap == 7 ? 93 : 100);
    EXPECT_EQ(root.rule_parts.empty(), gap == 7);
  }
}

TEST_F(DrawnPage, DrawingsThatOverlapOrNestAreOne) {
  add(root, GRAPHIC_REGN, {100, 100, 400, 400});
  add(root, PICTURE_REGN, {200, 200, 600, 420});
  add(root, GRAPHIC_REGN, {1000, 1000, 1300, 1300});
  join_overlapping_graphics(tree);
  EXPECT_EQ(types().size(), 2u);
  EXPECT_EQ(root.children.front()->box, I2BOX(100, 100, 600, 420));
  POLY_BASE& outer = *root.children.back();
  // The inner picture holds one mark. After joining, the mark hangs directly below the outer
  // region and the picture between them is gone.
  mark(add(outer, PICTURE_REGN, {1100, 1100, 1200, 1200}), {1110, 1110, 1120, 1120});
  join_nested_graphics(tree);
  ASSERT_EQ(outer.children.size(), 1);
  EXPECT_EQ(outer.children.front()->kind, POLYT_STEP);
}

TEST_F(DrawnPage, AStripOfMarksIsARule) {
  for (const int marks : {4, 5}) {
    POLY_REGN& strip = add(root, GRAPHIC_REGN, {100, 100, 400, 110});
    // Marks 40 wide at a pitch of 60 leave gaps of 20. The strip of four marks is still there in
    // the second round and must again not become a rule, so the count is 0 and then 1.
    for (int i = 0; i < marks; ++i) mark(strip, {100 + i * 60, 100, 140 + i * 60, 110});
    make_rules_of_strips(tree);
    EXPECT_EQ(root.rule_parts.size(), marks == 5);
  }
}

TEST_F(DrawnPage, RegionsGoToTheInnermostThatHoldsThem) {
  POLY_REGN& box = add(root, BOX_REGN, {100, 100, 900, 900});
  POLY_REGN& text = add(box, TEXT_REGN, {150, 150, 850, 300});
  POLY_REGN& figure = add(box, GRAPHIC_REGN, {150, 400, 400, 600});
  // The new region lies in the box and encloses the figure, so it slips in between them: the
  // figure's parent is now the new region, and that one's parent is the box.
  EXPECT_FALSE(insert_region(region_of_box({140, 390, 500, 700}, CONT_REGN), tree, false));
  EXPECT_EQ(figure.parent->parent, &box);
  EXPECT_FALSE(insert_region(region_of_box({200, 160, 300, 200}, GRAPHIC_REGN), tree, true));
  EXPECT_TRUE(text.children.empty());  // settled text takes nothing
  // This one reaches past the root's 2500 x 3500, and the call answers true, unlike the two above
  // that fit inside.
  EXPECT_TRUE(insert_region(region_of_box({2400, 3400, 2900, 3900}, GRAPHIC_REGN), tree, true));
}

}  // namespace
}  // namespace zenk
