/*
 * Checks that clipping a tree of polygons, or a single one, cuts box and area at the page's edge.
 */
#include "Engine/pparse/region_fixups.h"

#include <gtest/gtest.h>

namespace zenk {
namespace {

TEST(RegionFixups, PolygonsEndAtThePage) {
  POLY_LIST tree;
  auto* outer = new POLY_REGN;
  auto* inner = new POLY_REGN;
  tree.append_at_end(outer);
  vect_set_box(*outer, {8, 8, 104, 48});
  vect_set_box(*inner, {16, 16, 24, 24});
  poly_add_child(*outer, inner);
  clip_tree_polygons(tree, {0, 0, 100, 60});
  EXPECT_EQ(outer->box, I2BOX(8, 8, 100, 48));
  // The right edge moves from 104 to 100, so 92 columns by 40 rows are left.
  EXPECT_EQ(outer->area, 92 * 40);
  EXPECT_EQ(outer->height, 1);
  EXPECT_EQ(inner->area, 64);

  // A polygon that lies outside altogether has nothing left.
  vect_set_box(*inner, {120, 16, 128, 24});
  clip_region_polygon(*inner, {0, 0, 100, 60});
  EXPECT_EQ(inner->area, 0);
}

}  // namespace
}  // namespace zenk
