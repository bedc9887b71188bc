/*
 * Moves nodes about in the tree: the helpers find the list that holds a node, take it out, and
 * link it or its children elsewhere. Lists hold raw pointers, so a node that is unlinked must be
 * linked again or deleted.
 */
#include "Engine/pparse/pdf/region_moves.h"

#include "Core/ocrclass/records/zone_part.h"

namespace zenk {

POLY_REGN* region_above(const POLY_BASE& node) {
  for (POLY_BASE* above = node.parent; above; above = above->parent)
    if (POLY_REGN* region = as_region(above)) return region;
  return nullptr;
}

void move_node(POLY_BASE& node, POLY_LIST& tree, POLY_BASE& to) {
  // The list is found through the parent, so this has to come before the node gets its new one.
  list_of(node, tree).unlink(&node);
  poly_add_child(to, &node);
}

void dissolve_node(POLY_BASE& node, POLY_LIST& tree) {
  POLY_REGN* const region = as_region(&node);
  POLY_REGN* const above = region_above(node);
  if (region && above) above->rule_parts.append_list(region->rule_parts);
  list_of(node, tree).unlink(&node);
  if (node.parent) {
    poly_add_children(*node.parent, node.children);
  } else {
    // They would otherwise still point at the node that is deleted below.
    for (POLY_BASE* child : node.children) child->parent = nullptr;
    tree.append_list(node.children);
  }
  delete &node;
}

void dissolve_into(POLY_BASE& node, POLY_LIST& tree, POLY_REGN& to) {
  if (POLY_REGN* region = as_region(&node)) to.rule_parts.append_list(region->rule_parts);
  list_of(node, tree).unlink(&node);
  poly_add_children(to, node.children);
  delete &node;
}

std::unique_ptr<POLY_REGN> region_of_box(const I2BOX& box, REGION_TYPE type) {
  auto region = std::make_unique<POLY_REGN>();
  vect_set_box(*region, box);
  region->type = type;
  return region;
}

void reshape_to_box(POLY_REGN& region, const I2BOX& box) {
  const u8 height = region.height;
  vect_set_box(region, box);
  region.height = height;
}

// A single zone must cover more than half; shares of several are not added up. For a box of 4000
// pixels, 2000 shared are too few and 2040 are enough.
bool lies_in_table_zone(const CPage& page, const I2BOX& box) {
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    if (page.OCRZone(i).type != WT_TABLE) continue;
    const tagRECT shared = intersection(page.OCRZone(i).rect, to_rect(box));
    if (!shared.is_empty() && 2 * i64{shared.width()} * shared.height() > area_of(box)) return true;
  }
  return false;
}

}  // namespace zenk
