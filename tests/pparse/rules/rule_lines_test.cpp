/*
 * Checks how found lines are joined, sorted into regions and turned into cells, combs and
 * separators. Most tests draw a page, trace it and describe its lines by hand with new_rule, so
 * that each step is tested without the search for lines before it. Lines reach a region by way of
 * scan.found: connect_found_lines joins those and puts them into the rule_parts of the region.
 * Cells and combs need outlines that were cut apart first, which the tests do themselves. The last
 * tests set lines of the host page against the pixels and outlines.
 */
#include "Engine/pparse/rules/rule_lines.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/engine_state.h"
#include "Engine/pparse/rules/cells_from_lines.h"
#include "Engine/pparse/rules/combs_and_headers.h"
#include "Engine/pparse/rules/host_page_lines.h"
#include "host/base/settings.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// The caller owns the result and has to put it into an owning list or pointer. One of the two
// differences should be about zero, since the length is simply their sum.
ZONE_PART* new_rule(F4COORD p1, F4COORD p2, f32 thickness = 3) {
  auto* line = new ZONE_PART;
  const bool is_row = p2.x - p1.x > p2.y - p1.y;
  const f32 dx = is_row ? 0 : thickness / 2, dy = is_row ? thickness / 2 : 0;
  line->p1 = p1, line->p2 = p2;
  // Half the thickness is added across the line only. Casting cuts off the fraction, so the far
  // sides get 0.5 more: a row at y = 50 with thickness 3 reaches from 48.5 to 51.5 and gets the
  // box rows 48 to 52.
  line->box = {static_cast<i32>(p1.x - dx), static_cast<i32>(p1.y - dy), static_cast<i32>(p2.x + dx + 0.5f),
               static_cast<i32>(p2.y + dy + 0.5f)};
  line->kind = is_row ? PART_HORIZONTAL : PART_VERTICAL;
  line->thickness = thickness;
  line->length = p2.x - p1.x + p2.y - p1.y;
  return line;
}

void draw(PIXELS& bitmap, const I2BOX& box) {
  for (i32 y = box.y0; y < box.y1; ++y)
    for (i32 x = box.x0; x < box.x1; ++x)
      if (!is_ink(bitmap, x, y)) toggle_pixel(bitmap, x, y);
}

TEST(RuleLines, MergeWhereTheirEndsMeet) {
  OWNED_DLIST<ZONE_PART> lines;
  lines.append_at_end(new_rule({100, 50}, {200, 50}));
  lines.append_at_end(new_rule({320, 50}, {400, 50}));
  lines.append_at_end(new_rule({203, 50.5f}, {316, 50}));  // meets the first one, and lies 4 pixels from the second
  lines.append_at_end(new_rule({50, 204}, {50, 300}));
  lines.append_at_end(new_rule({50, 100}, {50, 201}));
  lines.append_at_end(new_rule({50, 52}, {200, 52}));
  merge_rule_lines(lines);
  // Six lines less two joins. The row two pixels below the first one overlaps it along its length
  // and yet stays by itself.
  ASSERT_EQ(lines.size(), 4);
  const ZONE_PART& row = *lines.front();
  EXPECT_EQ(row.p2.x, 316);
  // The joined piece counts with 112.5, because it is 113 long and rises by half a pixel.
  EXPECT_EQ(row.length, 100 + 112.5f + 2);
  // The lower half of the column comes first in the list, so joining must not depend on the order,
  // and the result has to start at the upper half.
  const ZONE_PART& column = *lines.get_next(lines.get_next(&row));
  EXPECT_EQ(column.p1.y, 100);
  EXPECT_EQ(column.p2.y, 300);
}

// Three pieces under the line are too few and four are enough. The block beside it ends at x = 45,
// short of the line at 50, and must not be counted as the fourth.
TEST(RuleLines, ThatCrossFourPiecesAreOfTheirOwnKind) {
  for (const i32 pieces : {3, 4}) {
    PIXELS page = empty_bitmap(100, 400);
    for (i32 i = 0; i < pieces; ++i) draw(page, {40, 60 + 40 * i, 60, 80 + 40 * i});
    draw(page, {20, 300, 45, 320});  // beside the line
    TRACED traced(page);
    OWNED_DLIST<ZONE_PART> lines;
    lines.append_at_end(new_rule({50, 20}, {50, 380}));
    mark_crossing_rules(lines, traced.root.children);
    EXPECT_EQ(lines.front()->kind, pieces == 4 ? PART_CROSSING_RULE : PART_VERTICAL);
  }
}

// Two pieces of a worn line, with dots between them.
TEST(RuleLines, OfARegionJoinAcrossSmallOutlines) {
  for (const i32 step : {6, 9}) {
    PIXELS page = empty_bitmap(1000, 1000);
    // With a step of 6 the dots fill half of the space between the pieces, with 9 only a third,
    // and that is too little to join them.
    for (i32 x = 402; x < 598; x += step) draw(page, {x, 499, x + 3, 502});
    draw(page, {200, 499, 400, 502});
    draw(page, {600, 499, 800, 502});
    TRACED traced(page);
    LineScan scan(page);
    std::vector<POLY_STEP*> ends;
    for (POLY_STEP* outline : traced.outlines)
      if (outline->box.width() > 100) ends.push_back(outline);
    // The order in which outlines are traced is not relied on; the left piece has to be the first.
    std::ranges::sort(ends, {}, [](const POLY_STEP* e) { return e->box.x0; });
    const auto found = [&](ZONE_PART* line, POLY_STEP* outline) {
      // The line takes its outline along, since joining also collects the outlines of the dots.
      line->outlines = {outline};
      scan.found.push_back({&traced.root, std::unique_ptr<ZONE_PART>(line)});
    };
    found(new_rule({200, 500.5f}, {400, 500.5f}), ends[0]);
    found(new_rule({600, 500.5f}, {800, 500.5f}), ends[1]);
    connect_found_lines(scan);
    const bool is_filled = step == 6;
    ASSERT_EQ(traced.root.rule_parts.size(), is_filled ? 1 : 2);
    const ZONE_PART& line = *traced.root.rule_parts.front();
    EXPECT_EQ(line.p2.x, is_filled ? 800 : 400);
    // 33 dots fit between 402 and 598 at a step of 6, and the two end pieces make 35. Without a
    // join the line keeps just its own outline.
    EXPECT_EQ(line.outlines.size(), is_filled ? 35u : 1u);
  }
}

TEST(RuleLines, GoToTheRegionAroundThemButNotFromTheMargin) {
  PIXELS page = empty_bitmap(1000, 1000);
  draw(page, {200, 500, 800, 503});
  TRACED traced(page);
  LineScan scan(page);
  OWNED_DLIST<ZONE_PART> lines;
  POLY_LIST outlines;
  // Takes the outline out of the root, so its return below shows that the region got it back.
  outlines.append_list(traced.root.children);
  lines.append_at_end(new_rule({200, 501.5f}, {800, 501.5f}));
  lines.append_at_end(new_rule({10, 100}, {10, 900}));
  give_lines_to_regions(scan, &traced.root, lines, outlines);
  connect_found_lines(scan);
  EXPECT_TRUE(lines.empty());
  EXPECT_TRUE(outlines.empty());
  EXPECT_EQ(traced.root.children.size(), 1);
  // The line at x = 10 is gone from the input list and is not in the region either, so it was
  // dropped and not just left behind.
  ASSERT_EQ(traced.root.rule_parts.size(), 1);
  EXPECT_EQ(traced.root.rule_parts.front()->p1.x, 200);
}

// --- Cells ---

// A grid of lines that was cut out of an outline, with a letter in each field.
struct GRID_PAGE {
  PIXELS page = empty_bitmap(1200, 1200);
  std::unique_ptr<TRACED> traced;
  OutlineParts parts;
  POLY_STEP* grid = nullptr;

  // Order matters here: lines, gap and letters must be on the page before it is traced. After that
  // the letters are moved out of the holes, and only then may the holes be deleted, or the letters
  // would go with them.
  GRID_PAGE(const std::vector<i32>& rows, const std::vector<i32>& columns, i32 gap) {
    for (const i32 y : rows) draw(page, {columns.front(), y, columns.back() + 3, y + 3});
    for (const i32 x : columns) draw(page, {x, rows.front(), x + 3, rows.back() + 3});
    if (gap != 0)  // on the left
      for (i32 x = columns.front(); x < columns.front() + 3; ++x)
        for (i32 y = rows.front() + 20; y < rows.front() + 20 + gap; ++y) toggle_pixel(page, x, y);
    for (std::size_t r = 1; r < rows.size(); ++r)
      for (std::size_t c = 1; c < columns.size(); ++c)
        draw(page, {columns[c] - 30, rows[r] - 30, columns[c] - 20, rows[r] - 15});
    traced = std::make_unique<TRACED>(page);
    // Letters are 10 wide, and the one in an opened cell is also a child of the root, so the width
    // is needed to find the grid.
    for (POLY_STEP* outline : traced->outlines)
      if (outline->box.width() > 100 && outline->parent == &traced->root) grid = outline;
    for (POLY_BASE* hole : grid->children) parts.characters.append_list(hole->children);
    poly_delete_children(grid->children);
    // The middle of a line that is three pixels thick.
    const auto at = [](i32 v) { return static_cast<f32>(v) + 1.5f; };
    for (const i32 y : rows)
      parts.rule_lines.append_at_end(new_rule({at(columns.front()), at(y)}, {at(columns.back()), at(y)}));
    for (const i32 x : columns)
      parts.rule_lines.append_at_end(new_rule({at(x), at(rows.front())}, {at(x), at(rows.back())}));
  }

  POLY_REGN* make_cells() {
    LineScan scan(page);
    // The iterator has to stand on the grid, because the new regions are put into the same list.
    DLIST_ITERATOR<POLY_BASE> at(traced->root.children);
    at.set_at(traced->root.children, grid);
    return make_cells_from_lines(scan, {*grid, true, false}, at, nullptr, parts);
  }
};

TEST(CellsFromLines, OfAGridStandInAFrame) {
  for (const i32 gap : {0, 10}) {  // a gap makes neighbours of the letters in one cell
    GRID_PAGE page({100, 300, 600}, {100, 400, 500, 900}, gap);
    POLY_REGN* frame = page.make_cells();
    ASSERT_TRUE(frame);
    EXPECT_EQ(frame->type, CONT_TABLE_REGN);
    // The frame follows the middles of the outer lines, rounded outwards: 101.5 becomes 101, and
    // 901.5 and 601.5 become 902 and 602.
    EXPECT_TRUE(frame->box == I2BOX(101, 101, 902, 602))
        << frame->box.x0 << ' ' << frame->box.y0 << ' ' << frame->box.x1 << ' ' << frame->box.y1;
    // Three rows and four columns of lines enclose 2 * 3 fields.
    ASSERT_EQ(frame->children.size(), 6);
    for (POLY_BASE* cell : frame->children) {
      ASSERT_EQ(as_region(cell)->type, CELL_REGN);
      ASSERT_EQ(cell->children.size(), 1);
      EXPECT_TRUE(cell->box.contains(cell->children.front()->box));
    }
    // With a gap, the letter of the open cell started as a second child of the root. Frame and
    // grid are 2 already, so that letter must have moved into its cell.
    EXPECT_EQ(page.traced->root.children.size(), 2);  // with what the grid was made of
  }
}

TEST(CellsFromLines, ASingleOneIsABox) {
  GRID_PAGE page({100, 400}, {100, 700}, 0);
  while (page.parts.rule_lines.size() > 3) delete page.parts.rule_lines.pop_front();  // its upper side was not found
  // No frame is returned for a single field; the box goes straight into the list of the root and
  // takes the letter as its child.
  EXPECT_FALSE(page.make_cells());
  const POLY_REGN* box = as_region(page.traced->root.children.front());
  ASSERT_TRUE(box);
  EXPECT_EQ(box->type, BOX_REGN);
  EXPECT_EQ(box->children.size(), 1);
}

TEST(CellsFromLines, LinesThatEncloseNothingAreMarked) {
  GRID_PAGE page({100, 300, 600}, {100, 400, 500, 900}, 0);
  for (ZONE_PART* line : page.parts.rule_lines)
    if (line->kind == PART_VERTICAL) line->p2.y = 180;
  EXPECT_FALSE(page.make_cells());
  // Relies on the order of the enum, where the kinds for marked lines come after the plain ones.
  for (const ZONE_PART* line : page.parts.rule_lines) EXPECT_GE(line->kind, PART_GRID_HORIZONTAL);
}

// --- Combs ---

TEST(Combs, HaveTeethAtARegularPitch) {
  // The last tooth is 12 wide because of the letter. Four clean teeth are not enough to accept it
  // by its place alone, five are; the clean ones count as teeth in both cases.
  for (const i32 teeth : {4, 5}) {
    PIXELS page = empty_bitmap(1000, 300);
    for (i32 i = 0; i < teeth; ++i) draw(page, {200 + 60 * i, 103, 203 + 60 * i, 157});
    draw(page, {200 + 60 * teeth, 103, 203 + 60 * teeth, 157});
    draw(page, {200 + 60 * teeth, 130, 212 + 60 * teeth, 133});  // a letter touches this one
    draw(page, {230, 110, 233, 150});                            // a letter l
    draw(page, {100, 100, 700, 103});
    draw(page, {100, 157, 700, 160});
    TRACED traced(page);
    OWNED_DLIST<ZONE_PART> lines;
    lines.append_at_end(new_rule({100, 101.5f}, {700, 101.5f}));
    lines.append_at_end(new_rule({100, 158.5f}, {700, 158.5f}));
    POLY_LIST pieces;
    PIXELS inner = empty_bitmap(1000, 300);
    // Only the rows between the two lines are copied, which cuts the teeth free. On the page
    // itself they hang together with the lines as one outline.
    for (i32 y = 103; y < 157; ++y)
      for (i32 x = 0; x < 1000; ++x)
        if (is_ink(page, x, y)) toggle_pixel(inner, x, y);
    TRACED cut(inner);
    pieces.append_list(cut.root.children);
    detect_combs(LineScan(page), *traced.outlines.front(), true, 2, lines, pieces);
    for (const POLY_BASE* piece : pieces) {
      // The letter l is 40 high instead of 54 and stands off the pitch of 60, so it is no tooth.
      const bool is_tooth = piece->box.height() == 54 && (piece->box.width() == 3 || teeth == 5);
      EXPECT_EQ(poly_test_flag2(*piece, POLY2_COMB_TOOTH), is_tooth) << teeth << " teeth, at " << piece->box.x0;
    }
  }
}

// --- Lines of the host page ---

TEST(HostPageLines, StubsOnThemAreErased) {
  // Only the first stroke is a stub: it ends on the line and has nothing beside it. The second has
  // ink next to it, and the third stops 16 pixels above the line.
  PIXELS page = empty_bitmap(900, 600);
  draw(page, {100, 400, 800, 404});
  draw(page, {200, 360, 204, 404});
  draw(page, {400, 360, 404, 404});
  draw(page, {390, 365, 396, 385});  // beside the second
  draw(page, {600, 340, 604, 384});  // above the line
  CImage searched, target;
  searched.Attach(page.image_data(), 900, 600, page.bytes_per_line(), 1, 300, 300);
  target = searched;
  CPage host;
  host.InsertLine(-1, {.x1 = 100, .y1 = 402, .x2 = 800, .y2 = 402, .width = 4, .flags = RLINE_HORIZONTAL});
  clear_line_stubs_on_page_lines(host, searched, target);
  EXPECT_EQ(target.GetPixel(201, 380), 0u);
  // The stroke goes, but the line below it has to stay whole where the two met.
  EXPECT_EQ(target.GetPixel(201, 402), 1u);
  EXPECT_EQ(target.GetPixel(401, 380), 1u);
  EXPECT_EQ(target.GetPixel(601, 370), 1u);
}

TEST(HostPageLines, ConfirmSeparatorsBetweenThem) {
  PIXELS page = empty_bitmap(900, 900);
  draw(page, {400, 300, 410, 600});
  TRACED traced(page);
  CPage host;
  host.InsertLine(-1, {.x1 = 405, .y1 = 300, .x2 = 405, .y2 = 600, .flags = RLINE_VERTICAL});
  host.InsertLine(-1, {.x1 = 100, .y1 = 300, .x2 = 800, .y2 = 300, .flags = RLINE_HORIZONTAL});
  const SettingsScope settings;
  sts_DecompTableFlags = 4;
  // A row at the upper end alone does not confirm the bar; it needs one at each end. With the
  // setting back at 0 the same lines confirm nothing.
  EXPECT_FALSE(host_confirmed_separator(*traced.outlines.front(), &host, 300, 300));
  host.InsertLine(-1, {.x1 = 100, .y1 = 600, .x2 = 800, .y2 = 600, .flags = RLINE_HORIZONTAL});
  EXPECT_TRUE(host_confirmed_separator(*traced.outlines.front(), &host, 300, 300));
  sts_DecompTableFlags = 0;
  EXPECT_FALSE(host_confirmed_separator(*traced.outlines.front(), &host, 300, 300));
}

}  // namespace
}  // namespace zenk
