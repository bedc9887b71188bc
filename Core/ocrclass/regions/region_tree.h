// Operations on whole nodes and trees: quarter turns, merging regions, and the collection of blocks in reading order.
#pragma once

#include <vector>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/regions/reading_order.h"
#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_STEP;

// Quarter turns within a page; `extent` is its size before the turn, right is clockwise. Left undoes right when it is
// given the turned page's extent. A region takes its clumps, rule lines, column cuts and lines along.
void poly_rotate_right(POLY_BASE& node, I2COORD extent, bool with_children);
void poly_rotate_left(POLY_BASE& node, I2COORD extent, bool with_children);
void outline_rotate_right(POLY_STEP& outline, I2COORD extent, bool with_children);
void outline_rotate_left(POLY_STEP& outline, I2COORD extent, bool with_children);
inline void vect_rotate_right(POLY_VECT& polygon, I2COORD extent, bool with_children) {
  poly_rotate_right(polygon, extent, with_children);
}
inline void vect_rotate_left(POLY_VECT& polygon, I2COORD extent, bool with_children) {
  poly_rotate_left(polygon, extent, with_children);
}
inline void region_rotate_right(POLY_REGN& region, I2COORD extent, bool with_children) {
  poly_rotate_right(region, extent, with_children);
}
inline void region_rotate_left(POLY_REGN& region, I2COORD extent, bool with_children) {
  poly_rotate_left(region, extent, with_children);
}

// Moves b's clumps, rule lines, lines and words into a, each ahead of a's own, and b's children behind a's, and unites
// boxes and statistics.
void region_merge_lists(POLY_REGN& a, POLY_REGN& b);
void region_add_box(POLY_REGN& a, const POLY_REGN& b);
// The nearest region above the node that has the type, or null.
POLY_REGN* region_find_child_of_type(const POLY_BASE& node, REGION_TYPE type);

// Collects the text blocks and the other blocks of a tree, depth first, and puts the regions of each level ahead of its
// other nodes: into reading order, unless all of them have order numbers. Text that may not be put out becomes a
// container; with `check_tables` also text inside tables that is none of theirs.
void region_tree_regroup(DLIST<POLY_BASE>& nodes, std::vector<POLY_REGN*>& text, std::vector<POLY_REGN*>& others,
                         bool check_tables);
inline i32 poly_compare_left(const POLY_BASE& a, const POLY_BASE& b) { return a.box.x0 - b.box.x0; }

}  // namespace zenk
