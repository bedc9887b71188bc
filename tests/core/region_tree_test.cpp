/*
 * Tests operations on a whole region tree: turning a page, merging two regions and sorting regions
 * into text and other blocks. The turn is compared with the same turn of plain pixels, and the
 * records hung on a region (clumps, letters, words, lines, chops) must move along with it. Merging
 * and regrouping are checked by pointer identity, since nodes are moved between lists and not
 * copied.
 */
#include "Core/ocrclass/regions/region_tree.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/records/chop_point.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Core/ocrclass/records/zone_part.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// Draws every outline of the tree by toggling border pixels, then fills by parity, so holes and
// islands come out without regard to depth.
PIXELS drawn(const POLY_BASE& tree, i32 width, i32 height) {
  PIXELS bitmap = empty_bitmap(width, height);
  outline_xor_into_pixels(tree, {}, bitmap);
  pixels_parity_fill(bitmap);
  return bitmap;
}

TEST(RegionTree, TurnsWithThePage) {
  constexpr I2COORD PAGE{121, 80}, TURNED{80, 121};
  PIXELS noise = draw_noise(PAGE.x, PAGE.y, 6, 50, 1);
  const std::vector<std::string> upright = rows_of(noise);
  // `root` is a reference and `outlines` holds pointers, so the tree can still be changed through
  // this const object.
  const TRACED traced(noise);
  POLY_REGN& root = traced.root;
  auto* cell = new POLY_REGN;
  vect_set_box(*cell, {10, 20, 30, 60});
  poly_add_child(root, cell);
  for (DLIST<CLUMP>* clumps : {&cell->clumps, &cell->aside_clumps}) {
    clumps->append_at_end(new CLUMP);
    clumps->back()->box = cell->box;
    // The first and third values are the baseline and cap line checked below.
    clump_set_ranges(*clumps->back(), 55, 30, 22, 60);
    letter_for_clump(*clumps->back(), nullptr);
  }
  auto* word = new WORD_REC;
  word->box = cell->box;
  cell->words.append_at_end(word);
  // A chop placed at the outline's start lets the test see below that both points turn together.
  POLY_STEP& outline_with_chop = *traced.outlines.front();
  outline_with_chop.chops.append_at_end(new CHOP_PT);
  const CHOP_PT& chop = *outline_with_chop.chops.front();
  outline_with_chop.chops.front()->position = outline_with_chop.start;
  cell->lines.append_at_end(new LINE_REC);
  cell->lines.back()->box = cell->box;

  region_rotate_right(root, PAGE, true);
  noise.rotate(1);
  EXPECT_EQ(rows_of(drawn(root, TURNED.x, TURNED.y)), rows_of(noise));
  for (const POLY_STEP* outline : traced.outlines) {
    // Rebuilds the box from the chain itself, beginning with the start point, to show that the
    // stored box was turned in step with the outline.
    I2BOX box(outline->start, outline->start);
    for_each_step(*outline, [&](i32 x, i32 y, int) { box |= I2COORD{static_cast<i16>(x), static_cast<i16>(y)}; });
    ASSERT_EQ(outline->box, box);
  }
  const I2BOX turned(20, 10, 60, 30);
  EXPECT_EQ(cell->box, turned);
  EXPECT_EQ(cell->clumps.front()->box, turned);
  EXPECT_EQ(cell->aside_clumps.front()->box, turned);
  EXPECT_EQ(cell->clumps.front()->letters.front()->box, turned);
  EXPECT_EQ(cell->clumps.front()->baseline, 25);  // x by now: the line runs down, its letters' tops are on the right
  EXPECT_EQ(cell->clumps.front()->cap_line, 58);
  EXPECT_TRUE(clump_test_flags(*cell->clumps.front(), CLUMP::VERTICAL));
  EXPECT_EQ(word->box, turned);
  EXPECT_EQ(chop.position, outline_with_chop.start);
  EXPECT_EQ(cell->lines.front()->box, turned);
  POLY_VECT again;
  // A polygon built anew from the turned cell must agree with the box and area that the cell
  // carries.
  vect_from_outline(again, *cell);
  EXPECT_EQ(again.box, turned);
  EXPECT_EQ(again.area, cell->area);

  // The size passed is that of the page as it lies now, so the way back takes `TURNED` and not
  // `PAGE`.
  region_rotate_left(root, TURNED, true);
  EXPECT_EQ(rows_of(drawn(root, PAGE.x, PAGE.y)), upright);
  EXPECT_EQ(cell->box, I2BOX(10, 20, 30, 60));
  EXPECT_EQ(cell->clumps.front()->baseline, 55);
  EXPECT_EQ(cell->clumps.front()->cap_line, 22);
  EXPECT_FALSE(clump_test_flags(*cell->clumps.front(), CLUMP::VERTICAL));
}

TEST(RegionTree, MergingPutsTheOtherAhead) {
  POLY_REGN a, b;
  vect_set_box(a, {0, 0, 10, 10});
  vect_set_box(b, {5, 5, 40, 40});
  for (POLY_REGN* region : {&a, &b}) {
    region->clumps.append_at_end(new CLUMP);
    region->lines.append_at_end(new LINE_REC);
    region->lines.back()->region = region;
    poly_add_child(*region, new POLY_REGN);
  }
  // Taken before the merge, which empties the lists of `b`.
  const CLUMP *of_a = a.clumps.front(), *of_b = b.clumps.front();
  const POLY_BASE* child_of_b = b.children.front();
  a.textline = 3, b.textline = 5;
  a.mean_dot_size = 2, b.mean_dot_size = 0;
  b.region_flags = POLY_REGN::INVERSE | POLY_REGN::VERTICAL_TEXT;
  // Clumps of `b` go ahead of those of `a`, but its children go behind. Line counts add up, 3 + 5
  // = 8, the box becomes the union, and a dot size of 0 on one side makes the result 0. `INVERSE`
  // passes over to `a`, `VERTICAL_TEXT` doesn't.
  region_merge_lists(a, b);
  EXPECT_EQ(a.clumps.front(), of_b);
  EXPECT_EQ(a.clumps.back(), of_a);
  // Lines and children point back to their region, so these pointers must follow the move.
  EXPECT_EQ(a.lines.front()->region, &a);
  EXPECT_EQ(a.children.back(), child_of_b);
  EXPECT_EQ(child_of_b->parent, &a);
  EXPECT_EQ(a.box, I2BOX(0, 0, 40, 40));
  EXPECT_EQ(a.textline, 8);
  EXPECT_EQ(a.mean_dot_size, 0);
  EXPECT_EQ(a.region_flags, POLY_REGN::INVERSE);
  EXPECT_TRUE(b.clumps.empty() && b.lines.empty() && b.children.empty());
}

TEST(RegionTree, CollectsBlocks) {
  POLY_LIST page;
  // Each region is 50 high and begins 60 above the one added before it, so the page starts in the
  // reverse of reading order.
  i32 next_row = 900;  // the lowest first
  const auto add = [&](POLY_REGN* parent, u32 type) {
    auto* region = new POLY_REGN;
    region->type = type;
    vect_set_box(*region, {0, next_row, 100, next_row + 50});
    next_row -= 60;
    if (parent)
      poly_add_child(*parent, region);
    else
      page.append_at_end(region);
    return region;
  };
  POLY_REGN* table = add(nullptr, TABLE_REGN);
  POLY_REGN* cell = add(table, CELL_REGN);
  POLY_REGN* cell_text = add(cell, TEXT_REGN);
  POLY_REGN* light_text = add(cell, TEXT_REGN);
  light_text->region_flags = POLY_REGN::INVERSE;
  add(table, BOX_REGN);
  POLY_REGN* refused = add(nullptr, TEXT_REGN);
  refused->text_state = STATE_NO;
  POLY_REGN* below_refused = add(refused, BOX_REGN);
  auto* outline = new POLY_STEP;
  page.push_front(outline);
  POLY_REGN* text = add(nullptr, TEXT_REGN);
  POLY_REGN* noise = add(nullptr, NOISE_REGN);

  std::vector<POLY_REGN*> texts, others;
  // Both lists come back from top to bottom. Inverse text in a cell stays a text of its own, while
  // plain cell text and refused text become `CONT_GR_REGN`. The box below the refused text is
  // collected, the one inside the table isn't.
  region_tree_regroup(page, texts, others, true);
  EXPECT_EQ(texts, (std::vector{text, light_text}));
  EXPECT_EQ(others, (std::vector{below_refused, table}));
  EXPECT_EQ(refused->type, CONT_GR_REGN);
  EXPECT_EQ(cell_text->type, CONT_GR_REGN);
  std::vector<POLY_BASE*> nodes;
  for (POLY_BASE* node : page) nodes.push_back(node);
  // Noise goes behind the other regions although it stands highest, and nodes that are no regions
  // come last.
  EXPECT_EQ(nodes, (std::vector<POLY_BASE*>{text, refused, table, noise, outline}));
  // The search goes up through the parents and leaves out the node it starts from.
  EXPECT_EQ(region_find_child_of_type(*light_text, TABLE_REGN), table);
  EXPECT_EQ(region_find_child_of_type(*table, TABLE_REGN), nullptr);

  // A level whose regions all have an order keeps it.
  for (POLY_BASE* node : page)
    if (POLY_REGN* region = as_region(node)) region->user_zone = 1, region->box = {0, 0, 10, 10 + region->box.y0 % 7};
  texts.clear();
  // The top-level regions now share one corner. Noise, 10 high, ends above `text`, which is 14
  // high, yet `text` must stay in front.
  region_tree_regroup(page, texts, others, false);
  EXPECT_EQ(page.front(), text);
}

}  // namespace
}  // namespace zenk
