/*
 * Draws bitmaps of frames and letters, traces their outlines and runs the whole region parse on
 * the resulting tree. The fixture marks outlines of letter size as clumps, passes itself to the
 * job as callback context and counts the clumps reported, which also lets a test cancel the job at
 * a chosen clump. The tests then walk down from the root and check which region holds what. The
 * table test builds its regions directly instead of tracing them.
 */
#include "Engine/pparse/region_parse.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// Inverts the pixels, so a second call over the same place erases. Right and bottom bounds are
// exclusive.
void toggle_box(PIXELS& bitmap, const I2BOX& box) {
  for (i32 y = box.y0; y < box.y1; ++y)
    for (i32 x = box.x0; x < box.x1; ++x) toggle_pixel(bitmap, x, y);
}
// The upright strips leave out the n rows at top and bottom. If the four strips overlapped, the
// corners would be toggled twice and turn white again.
void draw_frame(PIXELS& bitmap, const I2BOX& box, i32 n) {
  toggle_box(bitmap, {box.x0, box.y0, box.x1, box.y0 + n});
  toggle_box(bitmap, {box.x0, box.y1 - n, box.x1, box.y1});
  toggle_box(bitmap, {box.x0, box.y0 + n, box.x0 + n, box.y1 - n});
  toggle_box(bitmap, {box.x1 - n, box.y0 + n, box.x1, box.y1 - n});
}

// With a callback the stages leave clumps and children where the walk has put them.
class RegionParse : public testing::Test {
 protected:
  // The engine state is shared between tests. Allowing it again before and after each one keeps a
  // cancelled job from stopping the next.
  RegionParse() { engine_state().allow(); }
  ~RegionParse() override { engine_state().allow(); }

  // Outlines of that size are clumps.
  POLY_BASE* parse(TRACED& traced, const PIXELS& page, i32 letter) {
    for (POLY_STEP* outline : traced.outlines)
      if (outline->box.width() == letter && outline->box.height() == letter) poly_set_flag(*outline, POLY_CLUMP);
    ParseJob job{.image = page, .tree = traced.list, .flags = DECOMP_LENIENT};  // boxes stay what they are
    job.callback_context = this;
    // The lambda captures nothing and gets the fixture back through the context pointer.
    job.clump_callback = [](i32, i32, i32, i32, i32, i32, i32, void* context) -> i32 {
      return static_cast<RegionParse*>(context)->on_clump();
    };
    return parse_region(job, traced.root);
  }
  // The count is raised before the comparison, so it starts at 1 and a cancel_at_ of 0 never
  // cancels. Cancelling goes through the engine state; the return value keeps asking for more
  // clumps.
  i32 on_clump() {
    if (++clumps_ == cancel_at_) engine_state().cancel(ERR_CANCELLED);
    return 1;
  }
  i32 clumps_ = 0, cancel_at_ = 0;
};

// Returns null if there is no child region, which ends the descent in GoesAsDeepAsThePage. A
// second region fails the test.
POLY_REGN* only_region_in(const POLY_BASE& node) {
  POLY_REGN* region = nullptr;
  for (POLY_BASE* child : node.children) {
    if (child->kind != POLYT_REGN) continue;
    EXPECT_EQ(region, nullptr);
    region = as_region(child);
  }
  return region;
}

TEST_F(RegionParse, AFrameIsABoxAndHoldsWhatIsInside) {
  PIXELS page = empty_bitmap(400, 300);
  draw_frame(page, {50, 50, 350, 250}, 3);
  // Erases 2 of the 3 columns of the left stroke over 6 rows. The remaining column keeps the frame
  // closed, and the speck drawn below at x = 50 does not touch it, since x = 51 stays white.
  toggle_box(page, {50, 100, 52, 106});  // worn
  for (const I2COORD letter : {I2COORD{100, 100}, {120, 100}, {140, 100}, {10, 10}, {370, 280}})
    toggle_box(page, {letter.x, letter.y, letter.x + 10, letter.y + 10});
  toggle_box(page, {50, 101, 51, 102});  // a speck in the worn place
  TRACED traced(page);
  for (POLY_STEP* outline : traced.outlines)
    if (outline->area == 1) poly_set_flag(*outline, POLY_CLUMP);

  ASSERT_EQ(parse(traced, page, 10), &traced.root);
  EXPECT_EQ(traced.root.type, CONT_REGN);
  EXPECT_EQ(traced.root.clumps.size(), 2);
  const POLY_REGN* frame = only_region_in(traced.root);
  ASSERT_TRUE(frame);
  EXPECT_EQ(frame->type, BOX_REGN);
  // The box is the full rectangle, while step_copy keeps the traced outline without the 12 worn
  // pixels. The speck lies outside that outline but inside the box, and so belongs to the frame.
  EXPECT_EQ(vect_as_box(*frame), I2BOX(50, 50, 350, 250));
  EXPECT_EQ(frame->clumps.size(), 1);  // the speck
  ASSERT_TRUE(frame->step_copy);
  EXPECT_EQ(frame->step_copy->area, 300 * 200 - 2 * 6);
  const POLY_REGN* inside = only_region_in(*frame);
  ASSERT_TRUE(inside);
  EXPECT_EQ(inside->clumps.size(), 3);
  EXPECT_EQ(inside->children.size(), 3);
  // Two letters outside, the speck and three letters inside make six.
  EXPECT_EQ(clumps_, 6);
}

TEST_F(RegionParse, GoesAsDeepAsThePage) {
  constexpr i32 RINGS = 400;
  // The page is 1610 wide and the innermost ring spans 798 to 812. Its inside, 12 wide, leaves
  // room for the 4 by 4 letter in the middle, at 803 to 807.
  PIXELS page = empty_bitmap(4 * RINGS + 10, 4 * RINGS + 10);
  for (i32 i = 0; i < RINGS; ++i) draw_frame(page, {2 * i, 2 * i, page.x_size() - 2 * i, page.y_size() - 2 * i}, 1);
  toggle_box(page, {2 * RINGS + 3, 2 * RINGS + 3, 2 * RINGS + 7, 2 * RINGS + 7});
  TRACED traced(page);
  parse(traced, page, 4);
  const POLY_REGN* region = &traced.root;
  i32 depth = 0;
  while (const POLY_REGN* inside = only_region_in(*region)) region = inside, ++depth;
  // Each ring adds two levels, one for its outer edge and one for the space within it.
  EXPECT_EQ(depth, 2 * RINGS);
  EXPECT_EQ(region->clumps.size(), 1);
}

TEST_F(RegionParse, AStoppedJobLeavesAWholeTree) {
  PIXELS page = empty_bitmap(300, 300);
  for (i32 i = 0; i < 9; ++i) {
    // Nine cells of 100 by 100 in three rows; i = 5 gives column 2 and row 1, a frame from (205,
    // 105) to (295, 195).
    const I2BOX frame(i % 3 * 100 + 5, i / 3 * 100 + 5, i % 3 * 100 + 95, i / 3 * 100 + 95);
    draw_frame(page, frame, 2);
    toggle_box(page, {frame.x0 + 40, frame.y0 + 40, frame.x0 + 50, frame.y0 + 50});
  }
  TRACED traced(page);
  cancel_at_ = 4;
  EXPECT_EQ(parse(traced, page, 10), &traced.root);
  // No clump is reported after the fourth, which cancels, yet all nine frames still hang below the
  // root.
  EXPECT_EQ(clumps_, 4);
  EXPECT_EQ(traced.root.children.size(), 9);
}

TEST_F(RegionParse, TheTextsOfATableBecomeOne) {
  PIXELS page = empty_bitmap(200, 200);
  for (const bool keeps_texts : {false, true}) {
    POLY_LIST tree;
    POLY_REGN& root = region_from_box(200, 200, tree);
    auto* table = new POLY_REGN;
    table->type = TABLE_REGN;
    vect_set_box(*table, {20, 20, 180, 180});
    for (i32 i = 0; i < 3; ++i) {
      auto* text = new POLY_REGN;
      text->type = TEXT_REGN;
      vect_set_box(*text, {30, 30 + i * 40, 170, 60 + i * 40});
      text->clumps.append_at_end(new CLUMP);
      poly_add_child(*table, text);
    }
    poly_add_child(root, table);
    // The table gets a clump and a flagged outline of its own besides the three texts, so it
    // starts with four children.
    table->clumps.append_at_end(new CLUMP);
    poly_add_child(*table, new POLY_STEP);
    poly_set_flag(*table->children.back(), POLY_CLUMP);

    ParseJob job{.image = page, .tree = tree, .keep_table_text = keeps_texts};
    job.clump_callback = [](i32, i32, i32, i32, i32, i32, i32, void*) -> i32 { return 1; };
    parse_region(job, root);
    if (keeps_texts) {
      EXPECT_EQ(table->children.size(), 4);
      continue;
    }
    // The three texts have become one region as large as the table, placed first and holding their
    // three clumps; the outline stays as the second child.
    ASSERT_EQ(table->children.size(), 2);
    const POLY_REGN* text = as_region(table->children.front());
    ASSERT_TRUE(text);
    EXPECT_EQ(text->box, table->box);
    EXPECT_EQ(text->clumps.size(), 3);
    EXPECT_EQ(text->text_state, STATE_YES);
  }
}

}  // namespace
}  // namespace zenk
