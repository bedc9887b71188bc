/*
 * Builds, recolours, moves and measures trees of outline nodes, in which each node owns its
 * children. Adding children also updates their parent pointer and the boxes and heights of all
 * that lies above, so later measures can rely on them. Some measures go through the whole subtree,
 * others look at the direct children alone. Sums run in 64 bits and are narrowed at the end.
 */
#include "Core/ocrclass/records/outline_node.h"

#include <cmath>
#include <cstdlib>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/region.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

constexpr i32 MAX_HEIGHT = 255;

// Raises the node to at least `height`, and every ancestor above the node below it.
void raise_heights(POLY_BASE& node, i32 height) {
  // Stopping at the first node that is high enough relies on every ancestor being higher than its
  // child, up to the cap of 255. If a leaf gets a leaf, it rises to 1 and a parent of height 1 to
  // 2, but a parent of height 3 ends the walk.
  for (POLY_BASE* n = &node; n && n->height < height; n = n->parent) {
    n->height = static_cast<u8>(height);
    height = std::min(height + 1, MAX_HEIGHT);
  }
}

void grow_ancestors(const POLY_BASE& node) {
  for (POLY_BASE* n = node.parent; n; n = n->parent) n->box |= node.box;
}

// What k holes of `sum` in all add to a length.
f32 holes_share(i64 sum, i32 k) {
  // Dividing by the root of the count damps many holes: four of length 10 add 40 / 2 = 20. The
  // table serves counts below 1024, and no holes must not lead to a division by 0.
  if (k == 0) return 0;
  if (k < 1024) return static_cast<f32>(sum) / static_cast<f32>(sqrt_tab[k]);
  return static_cast<f32>(static_cast<f32>(sum) / std::sqrt(static_cast<f64>(k)));
}

// Table-like regions count with their sign turned when they are inverse, and region types not
// named here count nothing. Nodes that are no regions give their area as it is.
i32 area_as_text(const POLY_BASE& node) {
  if (node.kind != POLYT_REGN) return node.area;
  switch (static_cast<const POLY_REGN&>(node).type) {
    case TABLE_REGN:
    case BOX_REGN:
    case CELL_REGN:
    case CONT_TABLE_REGN:
      return poly_test_flag(node, POLY_INVERSE) ? -node.area : node.area;
    case CONT_REGN:
      return node.area;
    default:
      return 0;
  }
}

}  // namespace

POLY_BASE::~POLY_BASE() = default;

void poly_delete_children(DLIST<POLY_BASE>& list) {
  // The children move up into the list before their node ends, so no destructor finds a subtree to go through.
  while (POLY_BASE* node = list.pop_front()) {
    DLIST_ITERATOR<POLY_BASE>(list).insert_list(node->children);
    delete node;
  }
}

i32 poly_color(const POLY_BASE& node) {
  // The flag tells a colour index from a special code in the same byte, so index 0 and
  // POLY_NO_COLOR stay distinct.
  if (poly_test_flag(node, POLY_COLOR)) return node.colour;
  if (node.colour == 0) return POLY_NO_COLOR;
  return node.colour == 1 ? POLY_MIXED_COLOR : node.colour;
}

void poly_set_color(POLY_BASE& node, i32 colour) {
  // Values out of range leave the node's colour and flag as they were.
  if (colour < 0 || colour > POLY_MIXED_COLOR) return;
  const bool is_index = colour < POLY_NO_COLOR;
  node.colour = static_cast<u8>(is_index ? colour : colour - POLY_NO_COLOR);
  poly_set_flag(node, POLY_COLOR, is_index);
}

void poly_add_child(POLY_BASE& node, POLY_BASE* child) {
  node.children.append_at_end(child);
  child->parent = &node;
  // The node's own box has to grow first, because grow_ancestors passes that box on.
  node.box |= child->box;
  grow_ancestors(node);
  raise_heights(node, std::min(child->height + 1, MAX_HEIGHT));
}

void poly_add_children(POLY_BASE& node, DLIST<POLY_BASE>& list) {
  // Without this exit an empty list would still raise a leaf to height 1.
  if (list.empty()) return;
  i32 highest = 0;
  for (POLY_BASE* child : list) {
    child->parent = &node;
    node.box |= child->box;
    highest = std::max<i32>(highest, child->height);
  }
  grow_ancestors(node);
  // The list is handed over only after the loop has read every child from it.
  node.children.append_list(list);
  raise_heights(node, std::min(highest + 1, MAX_HEIGHT));
}

// Works out all heights afresh, children before parents, with a path of open nodes in place of
// recursion. For a root with one child that has one leaf, the leaf gets 0, the child 1 and the
// root 2, which is returned.
i32 set_outline_heights(POLY_BASE& root) {
  struct Open {
    POLY_BASE* node;
    i32 height;  // as far as its children have been seen
  };
  std::vector<Open> path{{&root, 0}};
  POLY_BASE* next = root.children.front();
  while (true) {
    if (next) {
      path.push_back({next, 0});
      next = next->children.front();
      continue;
    }
    // A copy, since the entry is gone after pop_back while node and height are still needed.
    const auto [node, height] = path.back();
    poly_set_height(*node, height);
    path.pop_back();
    if (path.empty()) return height;
    path.back().height = std::max(path.back().height, height + 1);
    // Null after the last sibling, so that the next turn closes the parent.
    next = path.back().node->children.get_next(node);
  }
}

void set_tree_code(DLIST<POLY_BASE>& nodes, i32 colour) {
  for (POLY_BASE* top : nodes) poly_tree_visit(*top, [colour](POLY_BASE& node) { poly_set_color(node, colour); });
}

// The steps of an outline are relative to its start, so they need no change. Boxes of ancestors
// are not adjusted.
void poly_shift(POLY_BASE& node, I2COORD offset) {
  poly_tree_visit(node, [offset](POLY_BASE& n) {
    n.start += offset;
    n.box.shift(offset.x, offset.y);
  });
}

i32 poly_length_with_children(const POLY_BASE& node) {
  i64 sum = 0;
  poly_tree_visit(node, [&](const POLY_BASE& n) { sum += poly_length(n); });
  return static_cast<i32>(sum);
}

i32 poly_area_with_children(const POLY_BASE& node) {
  i64 sum = node.area;
  for (const POLY_BASE* child : node.children) sum += child->area;
  return static_cast<i32>(sum);
}

i32 poly_area_with_children_b(const POLY_BASE& node, i32 limit) {
  i64 sum = node.area;
  // The limit is compared without the sign, but the area is added with it: -100 with children of
  // 20 and 5 and a limit of 10 gives -80.
  for (const POLY_BASE* child : node.children)
    if (std::abs(child->area) > limit) sum += child->area;
  return static_cast<i32>(sum);
}

i32 poly_area_of_text(const POLY_BASE& node) {
  i64 sum = 0;
  poly_tree_visit(node, [&](const POLY_BASE& n) { sum += area_as_text(n); });
  return static_cast<i32>(sum);
}

f32 outline_perimeter_measure(const POLY_BASE& node, i32 limit) {
  i64 sum = 0;
  i32 k = 0;
  for (const POLY_BASE* child : node.children)
    if (std::abs(child->area) > limit) sum += poly_length(*child), ++k;
  return static_cast<f32>(poly_length(node)) + holes_share(sum, k);
}

f32 outline_perimeter_with_holes(const POLY_BASE& node) {
  constexpr i32 SPECK = 3;
  constexpr i32 LARGE_HOLE = 360000;
  // Holes from this size on count with their full length, smaller ones only through holes_share.
  // An area of 2000000 gives a limit of 500000, one of 1000000 stays at 360000.
  const i32 limit = std::max(std::abs(node.area) / 4, LARGE_HOLE);
  i64 length = poly_length(node), sum = 0;
  i32 k = 0;
  for (const POLY_BASE* child : node.children) {
    const i32 area = std::abs(child->area);
    if (area <= SPECK) continue;
    if (area < limit)
      sum += poly_length(*child), ++k;
    else
      length += poly_length(*child);
  }
  return static_cast<f32>(length) + holes_share(sum, k);
}

f32 poly_measure_with_children(const POLY_BASE& node) {
  constexpr i32 LEAST_MEASURE = 100;
  i64 sum = 0;
  i32 k = 0;
  for (const POLY_BASE* child : node.children)
    if (child->measure > LEAST_MEASURE) sum += child->measure, ++k;
  return static_cast<f32>(node.measure) + holes_share(sum, k);
}

f64 mean_child_size_above_limit(const POLY_BASE& node, i32 limit) {
  i64 sum = 0;
  i32 k = 0;
  for (const POLY_BASE* child : node.children)
    if (std::abs(child->area) > limit) sum += std::abs(child->area), ++k;
  // Returns 0 when no child exceeds the limit.
  return k == 0 ? 0 : static_cast<f64>(sum) / k;
}

// The index is not checked against the node's length; a node that is neither outline nor polygon
// gives a zero vector.
I2COORD poly_vector_at(const POLY_BASE& node, i32 i) {
  if (const POLY_STEP* outline = as_outline(&node)) return step_vector_at(*outline, i);
  const POLY_VECT* polygon = as_polygon(&node);
  return polygon ? polygon->points[i] : I2COORD{};
}

i32 poly_compare_abs_area_desc(const POLY_BASE& a, const POLY_BASE& b) {
  // Widened before the sign is dropped, so even the lowest 32-bit area does not overflow. Areas of
  // -50 and 20 give -30, hence -1: the larger comes first.
  const i64 difference = std::abs(static_cast<i64>(b.area)) - std::abs(static_cast<i64>(a.area));
  return difference < 0 ? -1 : difference > 0;
}

}  // namespace zenk
