// Marks that the debug views set in outline trees, and what they tell of a background.
#include "Orvel/display/views/tree_views.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/vector_polygon.h"
#include "Orvel/display/records/display_controls.h"
#include "host/image/image.h"

namespace zenk {
namespace {

bool is_clump(const POLY_BASE& node) { return poly_test_flag(node, POLY_CLUMP); }
bool is_of_line(const POLY_BASE& node) { return poly_test_flag(node, POLY_PART_OF_LINE); }

TEST(TreeViews, MarkAndClearOutlinesAtAnyDepth) {
  POLY_LIST tree;
  auto* picture = new POLY_REGN;
  picture->type = PICTURE_REGN;
  tree.append_at_end(picture);
  POLY_BASE* last = picture;
  // Outlines are nested so deep that a walk calling itself once per level could exhaust the stack.
  constexpr int DEEP = 100000;
  for (int i = 0; i < DEEP; ++i) {
    auto* outline = new POLY_STEP;
    // Both links are set by hand, parent and child list. At the end, last is the innermost outline
    // of the picture.
    outline->parent = last;
    last->children.append_at_end(outline);
    last = outline;
  }
  auto* letter = new POLY_STEP;
  tree.append_at_end(letter);

  // Place decides the mark: an outline at the top level becomes a clump, while one inside a
  // picture counts as part of a line.
  tree_mark_text(tree, true);
  EXPECT_TRUE(is_clump(*letter) && !is_of_line(*letter));
  EXPECT_TRUE(!is_clump(*last) && is_of_line(*last));
  tree_clear_marks(tree);
  EXPECT_FALSE(is_clump(*letter) || is_of_line(*last));
  tree_mark_unlined_clumps(tree);
  EXPECT_TRUE(is_clump(*picture->children.front()));
  EXPECT_FALSE(is_clump(*last));
  tree_unmark_clumps(tree);
  // The picture's outermost outline keeps its clump mark even now, and the innermost has its line
  // mark again, which tree_clear_marks() had removed.
  EXPECT_TRUE(is_clump(*picture->children.front()) && is_of_line(*last));
}

TEST(TreeViews, TellAnEvenBackground) {
  CImage image;
  ASSERT_TRUE(image.Create(80, 100, 1));
  POLY_REGN region;
  vect_set_box(region, {0, 0, 80, 100});
  for (const auto& [inked_rows, is_uniform] : {std::pair(0, true), std::pair(9, true), std::pair(50, false)}) {
    // Ten bytes are 80 pixels, the full width. The image is not wiped between rounds, so the row
    // counts must rise: 9 inked rows of 100 still pass as even, 50 do not.
    for (int y = 0; y < inked_rows; ++y) std::fill_n(image.row(y), 10, u8{0xff});
    EXPECT_EQ(region_background_uniform(region, PIXELS(image)), is_uniform) << inked_rows;
  }
  // This region starts at 200, right of the image's 80 columns, and with no pixels to judge the
  // answer is false.
  vect_set_box(region, {200, 0, 280, 100});
  EXPECT_FALSE(region_background_uniform(region, PIXELS(image)));
}

TEST(DisplayControls, ComeFromAListOfNames) {
  // A bare name means 1, and a number after the equals sign is taken as the value. The empty entry
  // and the unknown name are passed over without disturbing those behind them.
  const DISPLAY_CONTROLS controls = display_controls_of("regions,clump_colours=6,,nonsense,lines=0");
  EXPECT_EQ(controls.regions, 1);
  EXPECT_EQ(controls.clump_colours, 6);
  EXPECT_EQ(controls.lines, 0);
}

}  // namespace
}  // namespace zenk
