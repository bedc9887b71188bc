/*
 * Cuts polygons in a tree of page nodes down to a box: every node visited is handed to the
 * clipping, which leaves it alone if it is no polygon or has no points.
 */
#include "Engine/pparse/region_fixups.h"

#include <algorithm>

namespace zenk {

void remove_region_edge_slivers(DLIST<POLY_BASE>&) {}

void clip_region_polygon(POLY_BASE& node, const I2BOX& box) {
  POLY_VECT* polygon = as_polygon(&node);
  if (!polygon || polygon->points.empty() || (node.box.x1 <= box.x1 && node.box.y1 <= box.y1)) return;
  // Each corner moves to the nearest place in the box, with no new corners where an edge crosses
  // the border: with x1 = 2480, x = 2600 becomes 2480, and a slanting edge changes its slope.
  std::vector<I2COORD> corners;
  for_each_vector(*polygon, [&](i32 x, i32 y, I2COORD) {
    corners.push_back({clamp_i16(std::clamp<i32>(x, box.x0, box.x1)), clamp_i16(std::clamp<i32>(y, box.y0, box.y1))});
  });
  // Steps from corner to corner; the modulo makes the last one lead back to the first, so they add
  // up to zero.
  std::vector<I2COORD> vectors;
  for (std::size_t i = 0; i < corners.size(); ++i) vectors.push_back(corners[(i + 1) % corners.size()] - corners[i]);
  // The box also covers what lies below the node.
  const I2BOX clipped(std::max(node.box.x0, box.x0), std::max(node.box.y0, box.y0), std::min(node.box.x1, box.x1),
                      std::min(node.box.y1, box.y1));
  // Kept across the change of points, like the box above, which must come from the old one.
  const u8 height = node.height;
  vect_set_points(*polygon, corners.front(), std::move(vectors));
  node.box = clipped;
  node.height = height;
}

void clip_tree_polygons(DLIST<POLY_BASE>& tree, const I2BOX& page) {
  for (POLY_BASE* top : tree) poly_tree_visit(*top, [&page](POLY_BASE& node) { clip_region_polygon(node, page); });
}

void dissolve_frames(DLIST<POLY_BASE>&, const std::vector<POLY_REGN*>&) {}
void retype_thin_regions(std::vector<POLY_REGN*>&, std::vector<POLY_REGN*>&, i32) {}
void consolidate_big_graphics(std::vector<POLY_REGN*>&, const std::vector<POLY_REGN*>&) {}
void clear_region_clump_marks(const std::vector<POLY_REGN*>&) {}

}  // namespace zenk
