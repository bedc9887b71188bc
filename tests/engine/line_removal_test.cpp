/*
 * Draws pages with known rules and letters, lets the line removal work on their bitmaps, and
 * compares what is left with what was drawn. The parameterised test measures damage on tables,
 * forms and worn or tilted scans against limits that each page carries. The others check that a
 * page without rules stays the same bit for bit, that a ruled table becomes a region with its
 * cells, and that deeply nested frames come to an end. Each test calls allow() on the engine state
 * before anything else.
 */
#include "Engine/pparse/line_removal.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/engine_state.h"
#include "tests/core/traced_bitmap.h"
#include "tests/engine/removed_lines.h"
#include "tests/pages/sample_pages.h"

namespace zenk {
namespace {

struct LinedPage {
  const char* name;
  drawn::Page page;
  drawn::Scan scan = {};
  f64 most_touched = 0.03;  // of the letters on rules may be damaged
  f64 most_left = 0.01;     // of the rules may be left
};
// GoogleTest finds this by the namespace of its argument, so it has to stay beside the struct.
// Without it a failed case would be reported as raw bytes.
void PrintTo(const LinedPage& page, std::ostream* out) { *out << page.name; }

class LinesOfPage : public testing::TestWithParam<LinedPage> {};

TEST_P(LinesOfPage, AreTakenOutAndLeaveTheLetters) {
  engine_state().allow();
  const LinedPage& p = GetParam();
  drawn::Drawing page = drawn::draw(p.page, p.scan);
  const LineDamage damage = count_damage(page, RemovedLines(page.bw).rest);
  // If the drawing had no rules, the limit on what is left of them would be met without anything
  // being tested.
  EXPECT_GT(damage.rule_pixels, 0);
  EXPECT_LE(damage.left_on_rules, p.most_left * static_cast<f64>(damage.rule_pixels));
  EXPECT_LE(damage.touched_damaged, p.most_touched * damage.touched) << "of " << damage.touched;
  // Letters away from the rules have a stricter limit: at most one in a thousand may be damaged.
  EXPECT_LE(1000 * damage.clear_damaged, damage.clear);
}

const drawn::Stroke WORN{.width = 0.75, .broken = 0.05, .rough = 0.3};

INSTANTIATE_TEST_SUITE_P(
    Pages, LinesOfPage,
    testing::Values(LinedPage{"report", drawn::report_page()},
                    LinedPage{"table, 150 dpi", drawn::table_page(), {.dpi = 150}},
                    LinedPage{"table, turned, 200 dpi", drawn::table_page(), {.dpi = 200, .skew = -2}},
                    LinedPage{"letters on the rules", drawn::table_page({}, 4.8)},
                    LinedPage{"letters across the rules", drawn::table_page({}, 6.5), {.skew = 1}},
                    LinedPage{"thick rules", drawn::table_page({.width = 2}, 4)},
                    LinedPage{"worn rules", drawn::table_page(WORN), {.skew = 0.5, .specks = 0.0005}, 0.03, 0.03},
                    LinedPage{"form with combs", drawn::form_page(), {.skew = 1}}));

TEST(LineRemoval, LeavesAPageWithoutRulesAsItIs) {
  engine_state().allow();
  drawn::Page text;
  text.add(drawn::Text{.paragraphs = {{.text = "WESTERN TITLES and mild illumination fill the little hall",
                                       .font = {.size = 14, .bold = true}}},
                       .columns = {{60, 60, 300, 300}}});
  for (const f64 darkness : {0.5, 0.9}) {  // letters that grow together
    drawn::Drawing page = drawn::draw(text, {.darkness = darkness});
    const RemovedLines removed(page.bw);
    EXPECT_TRUE(removed.root->zone_parts_a.empty());
    for (i32 y = 0; y < page.bw.height; ++y)
      ASSERT_TRUE(std::equal(page.bw.row(y), page.bw.row(y) + page.bw.stride, removed.rest.row(y))) << y;
  }
}

TEST(LineRemoval, MakesRegionsOfTables) {
  engine_state().allow();
  drawn::Page sheet;
  sheet.add(drawn::Table{.area = {60, 60, 300, 100}, .rows = {{"one", "two", "three"}, {"four", "five", "six"}}});
  drawn::Drawing page = drawn::draw(sheet);
  const RemovedLines removed(page.bw);
  ASSERT_EQ(removed.root->children.size(), 1);
  const POLY_REGN* frame = as_region(removed.root->children.front());
  ASSERT_TRUE(frame);
  EXPECT_EQ(frame->type, CONT_TABLE_REGN);
  // Two rows and three columns need 3 rules across and 4 down.
  EXPECT_EQ(frame->zone_parts_a.size(), 7);
  i32 cells = 0, letters = 0;
  for (const POLY_BASE* node : frame->children) {
    // The frame also has children that are no regions; only regions count as cells.
    if (!as_region(node)) continue;
    ++cells;
    letters += node->children.size();
  }
  EXPECT_EQ(cells, 6);
  // The six words have 3 + 3 + 5 + 4 + 4 + 3 = 22 letters, and the dots of the i in "five" and
  // "six" are outlines of their own.
  EXPECT_EQ(letters, 24) << "two of them are dots";
}

// Frames inside frames, as deep as a page allows.
TEST(LineRemoval, EndsOnNestedFrames) {
  engine_state().allow();
  constexpr i32 SIZE = 3000, STEP = 6;
  PIXELS page = empty_bitmap(SIZE, SIZE);
  // This makes 245 frames, each 2 pixels thick with 4 clear pixels before the next.
  for (i32 at = 0; at < SIZE / 2 - 30; at += STEP)
    for (i32 i = at; i < SIZE - at; ++i)
      for (i32 k = at; k < at + 2; ++k) {
        toggle_pixel(page, i, k), toggle_pixel(page, i, SIZE - 1 - k);
        // Toggling a pixel twice would clear it again. The upright sides therefore leave out the
        // two rows at each end, which the level sides have already set.
        if (i >= at + 2 && i < SIZE - at - 2) toggle_pixel(page, k, i), toggle_pixel(page, SIZE - 1 - k, i);
      }
  TRACED traced(page);
  set_outline_heights(traced.root);
  analyse_lines(page, traced.root.children, 0);
  i32 lines = 0;
  // Each flagged outline adds one. The exact number is not laid down: the point is that the
  // analysis returns and finds some lines.
  poly_tree_visit(traced.root, [&lines](const POLY_BASE& node) { lines += poly_test_flag(node, POLY_PART_OF_LINE); });
  EXPECT_GT(lines, 0);
}

}  // namespace
}  // namespace zenk
