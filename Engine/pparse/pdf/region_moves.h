// How the passes over a drawn page's tree move its nodes: content goes up or down, and the lists keep their owners.
#pragma once

#include <vector>

#include "Core/ocrclass/records/region.h"
#include "host/page/page.h"

namespace zenk {

inline bool is_graphic(const POLY_REGN& region) { return region.type == GRAPHIC_REGN || region.type == PICTURE_REGN; }
// The nearest region above a node, or null.
POLY_REGN* region_above(const POLY_BASE& node);
// The list in which a node stands: of its parent, or the tree itself.
inline POLY_LIST& list_of(const POLY_BASE& node, POLY_LIST& tree) { return node.parent ? node.parent->children : tree; }

// Moves one node to the end of another's children.
void move_node(POLY_BASE& node, POLY_LIST& tree, POLY_BASE& to);
// Deletes a node; its children take its place at the end of its list, its rules go to the region above.
void dissolve_node(POLY_BASE& node, POLY_LIST& tree);
// The same into a region: its children and rules go there.
void dissolve_into(POLY_BASE& node, POLY_LIST& tree, POLY_REGN& to);
// A new region of that box, not yet in any list.
std::unique_ptr<POLY_REGN> region_of_box(const I2BOX& box, REGION_TYPE type);
// Sets the polygon to a box, whatever lies below it.
void reshape_to_box(POLY_REGN& region, const I2BOX& box);

// Whether a table zone of the page covers more than half of the box.
bool lies_in_table_zone(const CPage& page, const I2BOX& box);
inline i64 area_of(const I2BOX& box) { return i64{box.width()} * box.height(); }

}  // namespace zenk
