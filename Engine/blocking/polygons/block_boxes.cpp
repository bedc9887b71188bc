/*
 * Keeps the boxes that stand for a region's place: cuts them where something reaches in, measures
 * what is left, and turns boxes back into outlines. A cut copies a box with its window, gives each
 * part its own rows or columns, and then finds the sides anew from the region's outline or
 * content. A cut at a column first trims boxes to the rows in question, since it parts only those
 * that lie wholly within them. Insertion relies on a list sorted from top to bottom, so whatever
 * changes the sides in place sorts again.
 */
#include "Engine/blocking/polygons/block_boxes.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "Core/ocrclass/regions/rectangle_union.h"
#include "Engine/blocking/records/line_blocking.h"
#include "thresholds/blocking_thresholds.h"

namespace zenk {

std::unique_ptr<LINE_REC> make_block_box(POLY_REGN& region, const I2BOX& box) {
  auto block = std::make_unique<LINE_REC>();
  block->box = box;
  block->region = &region;
  block->extent = {box.x0, box.x0, box.x1, box.x1};
  return block;
}

i32 compare_block_boxes(const LINE_REC& a, const LINE_REC& b) {
  if (const i32 order = a.box.y0 - b.box.y0) return order;
  if (const i32 order = a.box.x0 - b.box.x0) return order;
  return a.bk_line && b.bk_line ? blocking_of(a).left - blocking_of(b).left : 0;
}

void sort_block_boxes(POLY_REGN& region) { region.lines.sort(compare_block_boxes); }

i32 count_descendants(const POLY_BASE& node) {
  i32 count = -1;  // without the node itself
  poly_tree_visit(node, [&count](const POLY_BASE&) { ++count; });
  return count;
}

// --- Where a region is ---

namespace {

bool has_kept_outline(const POLY_REGN& region) {
  return region.type == TABLE_REGN || region.type == BOX_REGN || region.type == NONBOX_REGN ||
         region.type == CONT_GR_REGN || region.block_state == STATE_YES;
}

bool is_text(const POLY_BASE& node) {
  const POLY_REGN* region = as_region(&node);
  return region && region->type == TEXT_REGN;
}

}  // namespace

bool is_measured_by_outline(const POLY_REGN& region) {
  return has_kept_outline(region) || region_test_flags(region, POLY_REGN::OUTLINE_ONLY | POLY_REGN::HUGE_TREE);
}

void block_content_extent(const POLY_REGN& region, i32 y0, i32 y1, I2BOX& box, X_RANGE window) {
  if (is_measured_by_outline(region)) {
    node_extent_in_band(region, y0, y1, box, window);
  } else {
    // Each child is the root of its own visit, so a text directly below the region counts, while
    // texts further down are left out.
    for (const POLY_BASE* child : region.children) node_extent_in_band(*child, y0, y1, box, window);
  }
}

void node_extent_in_band(const POLY_BASE& root, i32 y0, i32 y1, I2BOX& box, X_RANGE window) {
  poly_tree_visit(root, [&](const POLY_BASE& node) {
    const I2BOX& reach = node.box;
    if ((&node != &root && is_text(node)) || reach.x1 <= window.lo || reach.x0 >= window.hi) return false;
    if (reach.y0 >= y0 && reach.y1 <= y1) {
      box |= reach;
      return false;
    }
    // Nothing is to be gained from a node outside the rows, or from one within the sides found so
    // far: with 10..90 in the box, a node at 20..80 is passed over.
    if (reach.y1 <= y0 || reach.y0 >= y1 || (reach.x0 >= box.x0 && reach.x1 <= box.x1)) return false;
    if (const POLY_VECT* polygon = as_polygon(&node)) {
      fix_subbox_tb_chop(*polygon, y0, y1, box, window);
      return false;
    }
    const POLY_STEP* outline = as_outline(&node);
    if (!outline) return false;
    outline_x_extent_in_yband(*outline, y0, y1, box, window.lo, window.hi);
    return reach.x0 < window.lo || reach.x1 > window.hi;  // what reaches out of the window may have an end in a hole
  });
}

namespace {

// Twice the signed area between an edge and the y axis, in the rows and columns of a strip.
i64 edge_area_in_strip(I2COORD a, I2COORD b, const I2BOX& strip) {
  const i32 y0 = std::max<i32>(std::min(a.y, b.y), strip.y0), y1 = std::min<i32>(std::max(a.y, b.y), strip.y1);
  if (y0 >= y1) return 0;
  const auto reach = [&](i32 y) -> i64 {
    const i32 x = a.x + static_cast<i32>(static_cast<i64>(b.x - a.x) * (y - a.y) / (b.y - a.y));
    return std::clamp<i32>(x, strip.x0, strip.x1) - strip.x0;
  };
  // Edges with rising y add and edges with falling y subtract, so a closed ring sums up to twice
  // its area in the strip. For a ring over x 0..10 and a strip 5..6 of 10 rows, the side at 10
  // gives (1 + 1) * 10 = 20 and the side at 0 gives nothing.
  return (a.y < b.y ? 1 : -1) * (reach(y0) + reach(y1)) * (y1 - y0);
}

}  // namespace

// The sides come from corners within the rows and from crossings of the two border rows. The
// setting decides whether corners on a border count and whether the window's outer columns are
// tested too.
void fix_subbox_tb_chop(const POLY_VECT& polygon, i32 y0, i32 y1, I2BOX& box, X_RANGE window) {
  const bool takes_edges = polyvect_fix_subboxtbchop != 0;
  bool any = false;
  const auto add = [&](i32 x) {
    any = true;
    if (x >= window.lo) box.x0 = std::min(box.x0, clamp_i16(x));
    if (x <= window.hi) box.x1 = std::max(box.x1, clamp_i16(x));
  };
  i64 at_left = 0, at_right = 0;
  for_each_vector(polygon, [&](i32 x, i32 y, I2COORD v) {
    if (takes_edges ? y >= y0 && y <= y1 : y > y0 && y < y1) add(x);
    // An edge that crosses a row has a height other than 0, so the division holds. From (10, 0) by
    // (20, 40), row 10 is crossed at 10 + 20 * 10 / 40 = 15.
    for (const i32 row : {y0, y1})
      if ((y < row) != (y + v.y < row)) add(x + static_cast<i32>(static_cast<i64>(v.x) * (row - y) / v.y));
    if (!takes_edges) return;
    const I2COORD from{static_cast<i16>(x), static_cast<i16>(y)};
    at_left += edge_area_in_strip(from, from + v, I2BOX(window.lo, y0, window.lo + 1, y1));
    at_right += edge_area_in_strip(from, from + v, I2BOX(window.hi - 1, y0, window.hi, y1));
  });
  // A sum other than 0 means that the polygon covers part of the window's first or last column,
  // even with no corner or crossing there. The side is then the window's own.
  if (at_left != 0) box.x0 = clamp_i16(window.lo);
  if (at_right != 0) box.x1 = clamp_i16(window.hi);
  if (!any || takes_edges) box.y0 = clamp_i16(y0), box.y1 = clamp_i16(y1);
}

// --- Cuts ---

namespace {

// Needs a sorted list and goes behind boxes that compare as equal. The list owns the box from here
// on.
void insert_block(POLY_REGN& region, LINE_REC* block) {
  LINE_REC* next = region.lines.front();
  while (next && compare_block_boxes(*next, *block) <= 0) next = region.lines.get_next(next);
  if (next)
    region.lines.insert_before(next, block);
  else
    region.lines.append_at_end(block);
}

// Starts from a fresh box, so that a block may shrink as well as grow. Its rows stay as they are;
// with no content in them, the sides come out as is_empty expects.
void measure_block(const POLY_REGN& region, LINE_REC& block) {
  I2BOX content;
  block_content_extent(region, block.box.y0, block.box.y1, content, window_of(block));
  block.box.x0 = content.x0, block.box.x1 = content.x1;
}

bool is_empty(const LINE_REC& block) { return block.box.x0 >= block.box.x1; }

// Null when the region has nothing in those rows.
std::unique_ptr<LINE_REC> part_of_block(POLY_REGN& region, const LINE_REC& block, i32 y0, i32 y1) {
  auto part = make_block_box(region, I2BOX(block.box.x0, y0, block.box.x1, y1));
  // Has to come before measuring: make_block_box has set the window to the part's own sides, and
  // content counts by the window.
  part->extent = block.extent;
  measure_block(region, *part);
  if (is_empty(*part)) part.reset();
  return part;
}

}  // namespace

void trim_blocks_by_box(POLY_REGN& region, const I2BOX& box) {
  // Collected first, because a trim unlinks, inserts and may delete boxes of the list.
  std::vector<LINE_REC*> met;
  for (LINE_REC* block : region.lines)
    if (block->box.overlaps(box)) met.push_back(block);
  for (LINE_REC* block : met) trim_block_by_box(region, *block, box);
}

// Cuts by rows only; the sides of `box` play no part. Block rows 0..100 and box rows 30..60 give
// parts for 0..30 and 60..100, and the block itself is left with 30..60.
void trim_block_by_box(POLY_REGN& region, LINE_REC& block, const I2BOX& box) {
  if (block.box.v_overlap(box) <= 0) return;
  std::unique_ptr<LINE_REC> above, below;
  if (box.y0 > block.box.y0) {
    above = part_of_block(region, block, block.box.y0, box.y0);
    block.box.y0 = box.y0;
  }
  if (block.box.y1 > box.y1) {
    below = part_of_block(region, block, box.y1, block.box.y1);
    block.box.y1 = box.y1;
  }
  measure_block(region, block);
  // The region's sole box stays even when it is empty, so a trim does not leave the list without
  // one.
  const bool is_last = region.lines.size() == 1 && !above && !below;
  region.lines.unlink(&block);
  if (is_empty(block) && !is_last)
    delete &block;
  else
    insert_block(region, &block);
  if (above) insert_block(region, above.release());
  if (below) insert_block(region, below.release());
}

Y_RANGE content_gap_at_point(const POLY_REGN& region, I2COORD point) {
  // Starts one row beyond the region at either end, so box.y0 - 1 or box.y1 + 1 in the result
  // means that nothing was met on that side. Outlines in the column then narrow the gap.
  Y_RANGE gap{region.box.y0 - 1, region.box.y1 + 1};
  const bool has_own_outline = has_kept_outline(region) || region_test_flags(region, POLY_REGN::OUTLINE_ONLY);
  if (has_own_outline) vect_column_bounds(region, point, gap.lo, gap.hi);
  poly_tree_visit(region, [&](const POLY_BASE& node) {
    if (&node == &region) return true;
    const I2BOX& box = node.box;
    if (is_text(node) || box.x0 >= point.x || box.x1 <= point.x || box.y1 <= gap.lo || box.y0 >= gap.hi) return false;
    if (const POLY_STEP* outline = as_outline(&node)) outline_column_bounds(*outline, point, gap.lo, gap.hi);
    if (const POLY_VECT* polygon = as_polygon(&node)) vect_column_bounds(*polygon, point, gap.lo, gap.hi);
    return as_region(&node) && box.contains(point);
  });
  return gap;
}

namespace {

constexpr f64 THIN_SHARE = 0.065;  // of the longer side of a region

void copy_left(LINE_EXTENT& to, i16 limit, i16 window) { to.left_limit = limit, to.left_window = window; }
void copy_right(LINE_EXTENT& to, i16 limit, i16 window) { to.right_limit = limit, to.right_window = window; }

// Cuts `left` at column x. An empty half is dropped, two wide halves are joined again, and
// otherwise both stay. `left` remains the record in the list throughout, even where it takes over
// the box of the right half.
void part_block(POLY_REGN& region, LINE_REC& left, i32 x, X_RANGE limits, f64 thin) {
  auto right = make_block_box(region, left.box);
  right->extent = left.extent;
  right->extent.left_window = left.extent.right_window = clamp_i16(x);
  measure_block(region, left);
  measure_block(region, *right);
  if (is_empty(*right)) {
    left.extent.right_limit = clamp_i16(std::max<i32>(limits.lo, left.box.x1));
    return;
  }
  // With limits 100..110, a left half that ends at 90 and a right half that begins at 115, the
  // left one may be widened to 100 and the right one to 110.
  right->extent.left_limit = clamp_i16(std::min<i32>(limits.hi, right->box.x0));
  if (is_empty(left)) {
    left.box = right->box;
    left.extent = right->extent;
    return;
  }
  left.extent.right_limit = clamp_i16(std::max<i32>(limits.lo, left.box.x1));
  const bool left_is_thin = left.box.width() < thin, right_is_thin = right->box.width() < thin;
  if (!left_is_thin && !right_is_thin) {  // something stands on the region, and not in a gap of it
    left.box.x1 = right->box.x1;
    copy_right(left.extent, right->extent.right_limit, right->extent.right_window);
    return;
  }
  // A wide half beside a thin one gets the limit on the far side: in that example 110 for the left
  // half when the right one is thin. Two thin halves keep their own limits.
  if (right_is_thin && !left_is_thin)
    copy_right(left.extent, right->extent.left_limit, right->extent.left_window);
  else if (left_is_thin && !right_is_thin)
    copy_left(right->extent, left.extent.right_limit, left.extent.right_window);
  region.lines.insert_after(&left, right.release());
}

}  // namespace

void cut_block_column(POLY_REGN& region, i32 x, Y_RANGE rows, X_RANGE limits) {
  if (rows.hi <= rows.lo) return;
  const f64 thin = THIN_SHARE * std::max(region.box.width(), region.box.height());
  const auto holds_column = [x](const LINE_REC& block) {
    return block.extent.left_window < x && x < block.extent.right_window;
  };
  std::vector<LINE_REC*> met;
  for (LINE_REC* block : region.lines) {
    const I2BOX& box = block->box;
    const bool is_cut = (box.y0 < rows.lo && rows.lo < box.y1) || (box.y0 < rows.hi && rows.hi < box.y1);
    if (holds_column(*block) && is_cut) met.push_back(block);
  }
  // Boxes that stick out of the rows are cut at them first. That makes and deletes boxes, so the
  // list is searched again before any is parted at the column.
  for (LINE_REC* block : met) trim_block_by_box(region, *block, I2BOX(block->box.x0, rows.lo, block->box.x1, rows.hi));
  met.clear();
  for (LINE_REC* block : region.lines)
    if (holds_column(*block) && block->box.y0 >= rows.lo && block->box.y1 <= rows.hi) met.push_back(block);
  for (LINE_REC* block : met) part_block(region, *block, x, limits, thin);
  sort_block_boxes(region);
}

// Splits just the first line that has the row strictly inside. The lower part goes to the end of
// the list, so the order from top to bottom is not kept here.
void split_block_at_row(POLY_REGN& text, i32 row) {
  for (LINE_REC* block : text.lines) {
    if (block->box.y0 >= row || row >= block->box.y1) continue;
    std::unique_ptr<LINE_REC> lower = make_text_line(&text);
    lower->box = I2BOX(block->box.x0, row, block->box.x1, block->box.y1);
    lower->extent = {block->box.x0, block->box.x0, block->box.x1, block->box.x1};
    blocking_of(*lower).left = block->box.x0;
    blocking_of(*lower).right = block->box.x1;
    block->box.y1 = clamp_i16(row);
    text.lines.append_at_end(lower.release());
    return;
  }
}

// --- Boxes anew ---

void slab_block_boxes(POLY_REGN& region) {
  sort_block_boxes(region);
  bool any_overlap = false;
  // In a list sorted by top, an overlap in rows must show between neighbours, as the next top is
  // the nearest one. Boxes that only touch do not count.
  for (const LINE_REC* block : region.lines)
    if (const LINE_REC* next = region.lines.get_next(block)) any_overlap |= next->box.y0 < block->box.y1;
  if (!any_overlap) return;

  struct EVENT {
    i32 y;
    const LINE_REC* block;
    bool is_start;
  };
  std::vector<EVENT> events;
  for (const LINE_REC* block : region.lines)
    if (!block->box.is_empty()) {
      events.push_back({block->box.y0, block, true});
      events.push_back({block->box.y1, block, false});
    }
  std::ranges::stable_sort(events, {}, &EVENT::y);

  OWNED_DLIST<LINE_REC> slabs;
  std::vector<const LINE_REC*> open;
  i32 before = 0;
  for (const EVENT& event : events) {
    // Each stretch between two event rows becomes one slab, from the leftmost to the rightmost
    // open box. Rows 0..50 at x 0..10 and rows 30..80 at x 20..40 give 0..30 at 0..10, 30..50 at
    // 0..40 and 50..80 at 20..40. Rows without an open box give none.
    if (event.y != before && !open.empty()) {
      const LINE_REC* first = *std::ranges::min_element(open, {}, [](const LINE_REC* b) { return b->box.x0; });
      const LINE_REC* last = *std::ranges::min_element(open, {}, [](const LINE_REC* b) { return -b->box.x1; });
      auto slab = make_block_box(region, I2BOX(first->box.x0, before, last->box.x1, event.y));
      copy_left(slab->extent, first->extent.left_limit, first->extent.left_window);
      copy_right(slab->extent, last->extent.right_limit, last->extent.right_window);
      slabs.append_at_end(slab.release());
    }
    if (event.is_start)
      open.push_back(event.block);
    else
      std::erase(open, event.block);
    before = event.y;
  }
  region.lines = std::move(slabs);
}

void set_region_outline(POLY_REGN& region, const POLY_VECT& outline) {
  const u8 height = region.height;
  vect_from_outline(region, outline);
  region.height = height;
}

void set_region_points(POLY_REGN& region, I2COORD start, std::vector<I2COORD> vectors) {
  const u8 height = region.height;
  vect_set_points(region, start, std::move(vectors));
  region.height = height;
}

POLY_REGN& add_region_beside(POLY_REGN& region) {
  auto* piece = new POLY_REGN;
  piece->type = region.type;
  piece->parent = region.parent;
  poly_set_color(*piece, poly_color(region));
  region.parent->children.insert_after(&region, piece);
  return *piece;
}

void split_unconnected_blocks(POLY_REGN& region, REGION_LIST& others) {
  sort_block_boxes(region);
  std::vector<I2BOX> boxes;
  for (const LINE_REC* block : region.lines) boxes.push_back(block->box);
  const POLY_LIST outlines = rect_union_outlines(boxes);
  if (outlines.empty()) return;
  set_region_outline(region, *as_polygon(outlines.front()));
  if (outlines.size() == 1 || !region.parent) return;
  region_set_flags(region, POLY_REGN::CHANGED);
  auto place = std::ranges::find(others, &region);
  for (const POLY_BASE* node : outlines) {
    if (node == outlines.front()) continue;
    const POLY_VECT& outline = *as_polygon(node);
    POLY_REGN& piece = add_region_beside(region);
    set_region_outline(piece, outline);
    region_set_flags(piece, POLY_REGN::CHANGED);
    // Content and boxes go by their centre; what has its centre in none of the further outlines
    // stays with the region.
    const auto lies_there = [&outline](const I2BOX& box) { return vect_point_inside(outline, centre_of(box)) != 0; };
    for (DLIST_ITERATOR child(region.children); *child;) {
      if (lies_there(child->box))
        poly_add_child(piece, child.remove());
      else
        ++child;
    }
    for (DLIST_ITERATOR block(region.lines); *block;) {
      if (lies_there(block->box)) {
        block->region = &piece;
        piece.lines.append_at_end(block.remove());
      } else {
        ++block;
      }
    }
    // Moving `place` along keeps the pieces in the order of their outlines. When the region is not
    // in the list, they are not added either.
    if (place != others.end()) place = others.insert(place + 1, &piece);
  }
}

}  // namespace zenk
