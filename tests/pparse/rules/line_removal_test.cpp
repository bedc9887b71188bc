/*
 * Runs the complete line analysis on drawn pages and checks both what is removed and what must
 * survive. A parameterised test draws reports, tables and forms at several resolutions, skews and
 * degrees of wear, and measures the damage to letters and the rule ink left over. The other tests
 * look at the resulting tree: pages without rules stay as they are, tables become regions with
 * cells, and holes on colour pages dissolve. Tests that trace a bitmap themselves must set the
 * outline heights before the analysis, as RemovedLines does.
 */
#include "Engine/pparse/rules/line_removal.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/engine_state.h"
#include "drawn/sample_pages.h"
#include "tests/core/traced_bitmap.h"
#include "tests/pparse/removed_lines.h"

namespace zenk {
namespace {

struct LinedPage {
  const char* name;
  drawn::Page page;
  drawn::Scan scan = {};
};
// GoogleTest finds this by argument-dependent lookup, so it has to stay in the namespace of
// LinedPage. Failures then show the name of the page instead of its bytes.
void PrintTo(const LinedPage& page, std::ostream* out) { *out << page.name; }

class LinesOfPage : public testing::TestWithParam<LinedPage> {};

TEST_P(LinesOfPage, AreTakenOutAndLeaveTheLetters) {
  engine_state().allow();
  constexpr f64 MOST_TOUCHED = 0.03, MOST_LEFT = 0.01;  // of the letters on rules may be damaged; of the rules left
  const LinedPage& p = GetParam();
  drawn::Drawing page = drawn::draw(p.page, p.scan);
  // The temporary RemovedLines lives until the end of the full expression. That is long enough,
  // because count_damage returns its numbers by value.
  const LineDamage damage = count_damage(page, RemovedLines(page.bw).rest);
  // Without any rule ink the next check would pass with nothing measured.
  EXPECT_GT(damage.rule_pixels, 0);
  EXPECT_LE(damage.left_on_rules, MOST_LEFT * static_cast<f64>(damage.rule_pixels));
  EXPECT_LE(damage.touched_damaged, MOST_TOUCHED * damage.touched) << "of " << damage.touched;
  // At most one letter in a thousand that touches no rule may be damaged, so on a page with fewer
  // than 1000 such letters not a single one.
  EXPECT_LE(1000 * damage.clear_damaged, damage.clear);
}

// MakesRegionsOfTables uses this stroke too and recognises it by broken being above 0.
const drawn::Stroke WORN{.width = 0.75, .broken = 0.05, .rough = 0.3};

// The same table returns with other strokes, resolutions and skews, so a failing name points to
// the condition that matters. Entries without a scan use its defaults.
INSTANTIATE_TEST_SUITE_P(
    Pages, LinesOfPage,
    testing::Values(
        LinedPage{"report", drawn::report_page()}, LinedPage{"table, 150 dpi", drawn::table_page(), {.dpi = 150}},
        LinedPage{"table, turned, 200 dpi", drawn::table_page(), {.dpi = 200, .skew = -2}},
        LinedPage{"letters on the rules", drawn::table_page({}, 4.8)},
        LinedPage{"letters on the rules, 150 dpi", drawn::table_page({}, 4.8), {.dpi = 150, .skew = 1}},
        LinedPage{"letters on thick rules, 150 dpi", drawn::table_page({.width = 2}, 4), {.dpi = 150, .skew = 0.5}},
        LinedPage{
            "letters on broken rules, 150 dpi", drawn::table_page({.broken = 0.05}, 4.8), {.dpi = 150, .skew = 2}},
        LinedPage{"letters on worn rules", drawn::table_page(WORN, 4.8), {.skew = 0.5}},
        LinedPage{"letters across the rules", drawn::table_page({}, 6.5), {.skew = 1}},
        LinedPage{"thick rules", drawn::table_page({.width = 2}, 4)},
        LinedPage{"worn rules", drawn::table_page(WORN), {.skew = 0.5, .specks = 0.0005}},
        LinedPage{"open tables, 150 dpi", drawn::reference_page(-2), {.dpi = 150, .skew = 0.3}},
        LinedPage{"open tables, 200 dpi", drawn::reference_page(2.5), {.dpi = 200, .skew = -0.5}},
        LinedPage{"form with combs", drawn::form_page(), {.skew = 1}},
        LinedPage{"form with heavy lines", drawn::form_page({.width = 2}), {.skew = 2}},
        LinedPage{"worn form", drawn::form_page({.width = 0.5, .broken = 0.05}), {.skew = -1}}));

TEST(LineRemoval, LeavesAPageWithoutRulesAsItIs) {
  engine_state().allow();
  drawn::Page text;
  text.add(drawn::Text{.paragraphs = {{.text = "WESTERN TITLES and mild illumination fill the little hall",
                                       .font = {.size = 14, .bold = true}}},
                       .columns = {{60, 60, 300, 300}}});
  for (const f64 darkness : {0.5, 0.9}) {  // letters that grow together
    drawn::Drawing page = drawn::draw(text, {.darkness = darkness});
    const RemovedLines removed(page.bw);
    EXPECT_TRUE(removed.root->rule_parts.empty());
    // Compares whole rows of bytes, padding included, which works because both bitmaps have the
    // same width and depth.
    for (i32 y = 0; y < page.bw.height; ++y)
      ASSERT_TRUE(std::equal(page.bw.row(y), page.bw.row(y) + page.bw.stride, removed.rest.row(y))) << y;
  }
}

// Only the last one is a box to tick, though it has a gap.
TEST(LineRemoval, TellsBoxesFromRoundLetters) {
  engine_state().allow();
  drawn::Page text;
  text.add(drawn::Text{.paragraphs = {{.text = "COG DUC GOC CDO", .font = {.size = 13, .bold = true}}},
                       .columns = {{60, 60, 300, 40}}});
  for (const i32 dpi : {75, 150, 300}) {
    SCOPED_TRACE(dpi);
    drawn::Drawing page = drawn::draw(text, {.dpi = dpi});
    // Checked before the box is drawn, so that the rule parts counted below can come only from the
    // box.
    EXPECT_TRUE(RemovedLines(page.bw).root->rule_parts.empty());
    // At 300 dpi the box is 50 wide with strokes of 4, at 150 dpi 25 with strokes of 2, and at 75
    // dpi 12 with strokes of 1, where it is no longer expected to be found.
    const i32 left = dpi, top = 2 * dpi, side = dpi / 6, thickness = std::max(1, dpi / 75);
    const tagRECT whole{left, top, left + side, top + side};
    const tagRECT inside{left + thickness, top + thickness, left + side - thickness, top + side - thickness};
    // Two pixels wide and as deep as the stroke, so the top side is really interrupted.
    const tagRECT gap{left + side / 2, top, left + side / 2 + 2, top + thickness};
    page.bw.SetRect(&whole);
    page.bw.ClearRect(&inside);
    page.bw.ClearRect(&gap);
    EXPECT_EQ(RemovedLines(page.bw).root->rule_parts.size(), dpi > 75 ? 4 : 0);
  }
}

TEST(LineRemoval, MakesRegionsOfTables) {
  engine_state().allow();
  for (const drawn::Stroke& stroke : {drawn::Stroke{}, WORN}) {
    SCOPED_TRACE(stroke.broken > 0 ? "worn" : "whole");
    drawn::Page sheet;
    sheet.add(drawn::Table{
        .area = {60, 60, 300, 100}, .rows = {{"one", "two", "three"}, {"four", "five", "six"}}, .stroke = stroke});
    drawn::Drawing page = drawn::draw(sheet, {.skew = stroke.broken > 0 ? 1.0 : 0});
    const RemovedLines removed(page.bw);
    ASSERT_EQ(removed.root->children.size(), 1);
    const POLY_REGN* frame = as_region(removed.root->children.front());
    ASSERT_TRUE(frame);
    EXPECT_EQ(frame->type, CONT_TABLE_REGN);
    // Two rows and three columns need three rules across and four down.
    EXPECT_EQ(frame->rule_parts.size(), 7);
    i32 cells = 0, letters = 0;
    for (const POLY_BASE* node : frame->children) {
      if (!as_region(node)) continue;
      ++cells;
      // Specks of up to two pixels in height are not counted as letters.
      for (const POLY_BASE* letter : node->children) letters += letter->box.height() > 2;
    }
    EXPECT_EQ(cells, 6);
    // The six words have 22 letters, and the i of "five" and of "six" adds a dot each.
    EXPECT_EQ(letters, 24) << "two of them are dots";
  }
}

TEST(LineRemoval, PartsATableFromItsShadedHeader) {
  engine_state().allow();
  CImage page;
  ASSERT_TRUE(page.Create(1700, 600, 1));
  // Inverting instead of setting makes a box white where it falls on black, which the header
  // letters and the cells rely on.
  const auto draw = [&page](i32 left, i32 top, i32 right, i32 bottom) {
    const tagRECT box{left, top, right, bottom};
    page.InvertRect(&box);
  };
  draw(100, 100, 1500, 165);  // the header, with a white letter in each column
  for (i32 x = 130; x < 1500; x += 350) draw(x, 120, x + 12, 145);
  // The body begins at 165, exactly where the header ends, so the two are one connected black
  // shape that the analysis has to part.
  draw(100, 165, 1500, 400);
  for (i32 x = 103; x < 1500; x += 350) {
    // Clearing cells of 344 every 350 leaves upright rules 6 wide between the columns; between the
    // two rows and at the outer edges 3 remain.
    draw(x, 168, x + 344, 280), draw(x, 283, x + 344, 397);
    draw(x + 30, 200, x + 42, 230);
  }
  const RemovedLines removed(page);
  ASSERT_EQ(removed.root->children.size(), 2);
  const POLY_REGN* table = as_region(removed.root->children.front());
  ASSERT_TRUE(table);
  EXPECT_EQ(table->type, CONT_TABLE_REGN);
  EXPECT_NEAR(table->box.y0, 165, 3);
  EXPECT_EQ(removed.root->children.back()->children.size(), 4) << "the letters of the header";
}

// On colour pages a hole is no area: what lies in it comes to lie in the outline around it.
TEST(LineRemoval, DissolvesHolesOfColourPages) {
  engine_state().allow();
  PIXELS page = empty_bitmap(200, 200), colours;
  colours.allocate(200, 200, 8, 300, 300);
  // Four nested squares toggled in turn give a ring from 20 to 180 with a hole, and in that hole a
  // square of 40 with a hole of 20.
  for (const I2BOX& box :
       {I2BOX(20, 20, 180, 180), I2BOX(50, 50, 150, 150), I2BOX(80, 80, 120, 120), I2BOX(90, 90, 110, 110)})
    for (i32 y = box.y0; y < box.y1; ++y)
      for (i32 x = box.x0; x < box.x1; ++x) toggle_pixel(page, x, y);
  TRACED traced(page);
  // The trace marks holes by a negative area; the flag is derived from that here.
  for (POLY_STEP* outline : traced.outlines) poly_set_flag(*outline, POLY_HOLE, outline->area < 0);
  set_outline_heights(traced.root);
  analyse_lines(colours, traced.root.children, 0);
  ASSERT_EQ(traced.root.children.size(), 1);
  const POLY_BASE& outer = *traced.root.children.front();
  // Both holes are gone: the square of 40 has moved up into the ring, and nothing is left inside
  // it.
  ASSERT_EQ(outer.children.size(), 1);
  EXPECT_EQ(outer.children.front()->box.width(), 40);
  EXPECT_EQ(outer.children.front()->parent, &outer);
  EXPECT_TRUE(outer.children.front()->children.empty());
}

// Frames inside frames, as deep as a page allows.
TEST(LineRemoval, EndsOnNestedFrames) {
  engine_state().allow();
  // Frames 2 thick start every 6 pixels, which gives 245 of them, the innermost 72 wide.
  constexpr i32 SIZE = 3000, STEP = 6;
  PIXELS page = empty_bitmap(SIZE, SIZE);
  for (i32 at = 0; at < SIZE / 2 - 30; at += STEP)
    for (i32 i = at; i < SIZE - at; ++i)
      for (i32 k = at; k < at + 2; ++k) {
        toggle_pixel(page, i, k), toggle_pixel(page, i, SIZE - 1 - k);
        // The upright sides skip the corners, which the line above has already toggled; a second
        // toggle would open the frames there.
        if (i >= at + 2 && i < SIZE - at - 2) toggle_pixel(page, k, i), toggle_pixel(page, SIZE - 1 - k, i);
      }
  TRACED traced(page);
  set_outline_heights(traced.root);
  analyse_lines(page, traced.root.children, 0);
  i32 lines = 0;
  poly_tree_visit(traced.root, [&lines](const POLY_BASE& node) { lines += poly_test_flag(node, POLY_PART_OF_LINE); });
  // The main point is that the analysis returns at all; beyond that it only has to find some line.
  EXPECT_GT(lines, 0);
}

}  // namespace
}  // namespace zenk
