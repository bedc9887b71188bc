/*
 * Builds small polygon trees by hand and runs one region fixup on each, from clipping at the page
 * to letting a picture take in its text. The fixture supplies a page region in a list of its own.
 * The helpers hang new nodes below a parent and return references, through which the tests look at
 * the same nodes after the fixup has changed the tree.
 */
#include "Engine/pparse/regions/region_fixups.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"

namespace zenk {
namespace {

POLY_REGN& add_region(POLY_BASE& parent, REGION_TYPE type, const I2BOX& box) {
  auto* region = new POLY_REGN;
  region->type = type;
  vect_set_box(*region, box);
  poly_add_child(parent, region);
  return *region;
}
POLY_STEP& add_outline(POLY_BASE& parent, const I2BOX& box) {
  auto* outline = new POLY_STEP;
  outline->box = box;
  poly_add_child(parent, outline);
  return *outline;
}

struct RegionFixups : testing::Test {
  POLY_LIST tree;
  // The initialiser appends to tree, so tree has to stay declared before page: members are
  // initialised in the order of their declaration.
  POLY_REGN& page = [this]() -> POLY_REGN& {
    auto* region = new POLY_REGN;
    vect_set_box(*region, {0, 0, 2500, 3500});
    tree.append_at_end(region);
    return *region;
  }();
};

TEST_F(RegionFixups, PolygonsEndAtThePage) {
  POLY_REGN& outer = add_region(page, CONT_REGN, {8, 8, 104, 48});
  POLY_REGN& inner = add_region(outer, CONT_REGN, {16, 16, 24, 24});
  clip_tree_polygons(tree, {0, 0, 100, 60});
  // Only the right edge is cut: 104 becomes 100, which leaves 92 by 40. The inner region of 8 by 8
  // lies inside the clip box and keeps its area of 64.
  EXPECT_EQ(outer.box, I2BOX(8, 8, 100, 48));
  EXPECT_EQ(outer.area, 92 * 40);
  EXPECT_EQ(outer.height, 1);
  EXPECT_EQ(inner.area, 64);

  // A polygon that lies outside altogether has nothing left.
  vect_set_box(inner, {120, 16, 128, 24});
  clip_region_polygon(inner, {0, 0, 100, 60});
  EXPECT_EQ(inner.area, 0);
}

TEST_F(RegionFixups, CutsAlongFramesLeaveNoSlivers) {
  POLY_REGN& frame = add_region(page, CONT_REGN, {100, 100, 200, 200});
  region_set_flags(frame, POLY_REGN::FRAME);
  // Along the top edge a strip 7 wide goes and one 8 wide stays, whereas beside an upright edge a
  // strip 29 high still goes. Cases inside the frame must come before those outside, because the
  // comparison below depends on the order.
  const struct {
    bool inside;
    I2BOX box;
    bool stays;
  } cases[] = {
      {true, {150, 100, 157, 101}, false},  {true, {150, 100, 158, 101}, true},  // too long for a sliver
      {true, {199, 120, 200, 149}, false},  {true, {150, 120, 151, 149}, true},  // not at the edge
      {false, {99, 120, 100, 149}, false},  {false, {99, 90, 100, 119}, true},   // beyond the frame's corner
      {false, {110, 200, 117, 201}, false},
  };
  for (const auto& c : cases) add_outline(c.inside ? frame : page, c.box);
  remove_region_edge_slivers(tree);
  std::vector<I2BOX> left, expected;
  for (POLY_BASE* node : frame.children) left.push_back(node->box);
  for (POLY_BASE* node : page.children)
    if (node != &frame) left.push_back(node->box);
  for (const auto& c : cases)
    if (c.stays) expected.push_back(c.box);
  EXPECT_EQ(left, expected);
}

TEST_F(RegionFixups, FramesAroundTextDissolve) {
  POLY_STEP& frame = add_outline(page, {100, 100, 700, 500});
  POLY_STEP& hole = add_outline(frame, {103, 103, 697, 497});
  POLY_REGN& text = add_region(hole, TEXT_REGN, {200, 200, 600, 300});
  POLY_STEP& letter = add_outline(page, {1000, 1000, 1300, 1200});  // large, but around nothing
  for (POLY_STEP* outline : {&frame, &letter}) page.clumps.append_at_end(clump_from_outline(*outline).release());
  // The clump of the letter also gets the hole of the frame. It must survive with the letter
  // alone, while the clump that held only the frame disappears.
  CLUMP& both = *page.clumps.back();
  both.outlines.push_back(&hole);
  dissolve_frames(tree, {&text});
  ASSERT_EQ(page.children.size(), 2);
  EXPECT_EQ(page.children.front(), &letter);
  EXPECT_EQ(page.children.back(), &text);
  EXPECT_EQ(text.parent, &page);
  ASSERT_EQ(page.clumps.size(), 1);
  EXPECT_EQ(both.outlines, std::vector<POLY_STEP*>{&letter});
}

TEST_F(RegionFixups, ThinTextIsGraphic) {
  // The short side decides between 14 (graphic) and 15 (text), the long side between 99 (graphic)
  // and 100 (text). So 10 by 100 stays text although it is the most slender.
  const I2BOX boxes[] = {{0, 0, 10, 80}, {0, 0, 15, 80}, {0, 0, 10, 100}, {0, 0, 99, 14}};
  std::vector<POLY_REGN*> text, others;
  for (const I2BOX& box : boxes) text.push_back(&add_region(page, TEXT_REGN, box));
  const std::vector<POLY_REGN*> all = text;
  retype_thin_regions(text, others, 300);
  EXPECT_EQ(text, (std::vector<POLY_REGN*>{all[1], all[2]}));
  EXPECT_EQ(others, (std::vector<POLY_REGN*>{all[0], all[3]}));
  EXPECT_EQ(all[0]->type, GRAPHIC_REGN);
}

TEST_F(RegionFixups, APictureFullOfTextTakesItIn) {
  POLY_REGN& picture = add_region(page, PICTURE_REGN, {100, 100, 2000, 2000});
  POLY_REGN& part = add_region(picture, CONT_REGN, {100, 100, 2000, 2000});
  std::vector<POLY_REGN*> text{&add_region(page, TEXT_REGN, {100, 2100, 2000, 2200})};
  // The texts hang one level down, in a part of the picture. Of these 401, the last is marked
  // STATE_YES and stays in the list, so 400 are taken in; the first text of the list lies below
  // the picture and stays too.
  for (i32 i = 0; i < 401; ++i) text.push_back(&add_region(part, TEXT_REGN, {200, 200 + 4 * i, 300, 203 + 4 * i}));
  text.back()->text_state = STATE_YES;
  const std::vector<POLY_REGN*> kept{text.front(), text.back()};
  consolidate_big_graphics(text, {&picture});
  EXPECT_EQ(text, kept);
}

}  // namespace
}  // namespace zenk
