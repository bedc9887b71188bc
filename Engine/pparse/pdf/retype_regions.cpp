/*
 * Corrects region types in the tree of a drawn page and groups boxes that together make a drawing.
 * Cells and the containers of supposed tables become boxes or drawings or are dissolved, boxes
 * with mostly graphic content become pictures, and rows of thin boxes or clusters of plain
 * coloured areas are moved below a new drawing. The grouping passes work on boxes gathered by
 * parent beforehand, so they can move nodes without disturbing a visit. Retyping the cells comes
 * first, since the other passes look for boxes.
 */
#include "Engine/pparse/pdf/retype_regions.h"

#include <algorithm>
#include <unordered_map>

#include "Core/ocrclass/places/box_index.h"
#include "Engine/pparse/regions/region_statistics.h"
#include "host/base/merging_sets.h"
#include "host/page/page_descriptor.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {
namespace {

template <class VISIT>
void for_each_node(POLY_LIST& tree, VISIT&& visit) {
  for (POLY_BASE* top : tree) poly_tree_visit(*top, visit);
}

std::vector<POLY_REGN*> cells_of(const POLY_REGN& table) {
  std::vector<POLY_REGN*> cells;
  for (POLY_BASE* child : table.children)
    if (POLY_REGN* cell = as_region(child); cell && cell->type == CELL_REGN) cells.push_back(cell);
  return cells;
}

// Lines count as graphics here, and a tie gives PICTURE_REGN. Regions inside lose their types, so
// later passes find no boxes among them; text keeps its type, and so does noise whose text state
// is undecided.
void become_picture(POLY_REGN& box, const CONTENT_SUMS& sums) {
  box.type = sums.line_area + sums.graphic_area > sums.picture_area ? GRAPHIC_REGN : PICTURE_REGN;
  region_set_flags(box, POLY_REGN::OUTLINE_ONLY);
  poly_tree_visit(static_cast<POLY_BASE&>(box), [&box](POLY_BASE& node) {
    POLY_REGN* region = as_region(&node);
    if (!region || region == &box || region->type == TEXT_REGN) return;
    if (region->type != NOISE_REGN || region->text_state != STATE_UNDECIDED) region->type = CONT_GR_REGN;
  });
}

// A box by where it lies along the stack and across it.
template <bool SIDE_BY_SIDE>
struct ALONG {
  static i32 begin(const I2BOX& b) { return SIDE_BY_SIDE ? b.x0 : b.y0; }
  static i32 end(const I2BOX& b) { return SIDE_BY_SIDE ? b.x1 : b.y1; }
  static i32 thickness(const I2BOX& b) { return end(b) - begin(b); }
  // Whether a box reaches across the middle of the stack.
  static bool reaches_across(const I2BOX& stack, const I2BOX& b) {
    const i32 low = SIDE_BY_SIDE ? stack.y0 : stack.x0, high = SIDE_BY_SIDE ? stack.y1 : stack.x1;
    // For a stack that reaches from 100 to 300 the middle is 200, so the box must begin before 200
    // and end after it.
    const i32 half = (high - low) / 2;
    return (SIDE_BY_SIDE ? b.y0 : b.x0) < high - half && (SIDE_BY_SIDE ? b.y1 : b.x1) > low + half;
  }
};

// The boxes of each parent.
std::vector<std::vector<POLY_REGN*>> boxes_by_parent(POLY_LIST& tree) {
  std::vector<std::vector<POLY_REGN*>> families;
  // Top boxes share the null parent as their key. Families keep the order in which the visit meets
  // them, not that of the hash map, and none is empty, so front() is valid on each.
  std::unordered_map<const POLY_BASE*, std::size_t> family_of;
  for_each_node(tree, [&](POLY_BASE& node) {
    POLY_REGN* box = as_region(&node);
    if (!box || box->type != BOX_REGN) return;
    const auto [at, is_new] = family_of.emplace(box->parent, families.size());
    if (is_new) families.emplace_back();
    families[at->second].push_back(box);
  });
  return families;
}

// A drawing in that place, below the parent of what it is made of.
POLY_REGN& add_drawing(const I2BOX& box, POLY_BASE* parent, POLY_LIST& tree) {
  POLY_REGN* drawing = region_of_box(box, GRAPHIC_REGN).release();
  if (parent)
    poly_add_child(*parent, drawing);
  else
    tree.append_at_end(drawing);
  return *drawing;
}

template <bool SIDE_BY_SIDE>
void join_stacks(const CPage& page, POLY_LIST& tree) {
  using AXIS = ALONG<SIDE_BY_SIDE>;
  constexpr i32 THIN = 50, GAP = 30;
  constexpr std::size_t LEAST = 4;
  for (std::vector<POLY_REGN*>& boxes : boxes_by_parent(tree)) {
    // Read before the filter below, which may leave no boxes.
    POLY_BASE* const parent = boxes.front()->parent;
    // This also keeps stacks made by the first call out of the second, as their boxes then lie in
    // a drawing.
    if (const POLY_REGN* around = as_region(parent); around && around->type == GRAPHIC_REGN) continue;
    std::erase_if(boxes, [](const POLY_REGN* box) { return AXIS::thickness(box->box) >= THIN; });
    std::ranges::stable_sort(boxes, {}, [](const POLY_REGN* box) { return AXIS::begin(box->box); });
    std::vector<bool> taken(boxes.size());
    for (std::size_t i = 0; i < boxes.size(); ++i) {
      if (taken[i] || (!SIDE_BY_SIDE && lies_in_table_zone(page, boxes[i]->box))) continue;
      std::vector<std::size_t> stack{i};
      I2BOX all = boxes[i]->box;
      // Boxes are sorted by where they begin, so the first that starts too far off ends the
      // search. After a stack that ends at 20, the next box must begin from 21 to 49. Those that
      // touch or overlap it are passed over, but may still start a stack of their own.
      for (std::size_t j = i + 1; j < boxes.size() && AXIS::begin(boxes[j]->box) < AXIS::end(all) + GAP; ++j) {
        const I2BOX& next = boxes[j]->box;
        if (taken[j] || AXIS::begin(next) <= AXIS::end(all) || !AXIS::reaches_across(all, next)) continue;
        stack.push_back(j);
        all |= next;
      }
      if (stack.size() < LEAST) continue;
      POLY_REGN& drawing = add_drawing(all, parent, tree);
      for (const std::size_t j : stack) move_node(*boxes[j], tree, drawing), taken[j] = true;
    }
  }
}

// An area of a colour with nothing in it to read.
bool is_plain_area(const POLY_REGN& box) {
  const POLY_REGN* around = region_above(box);
  // A box without a colour, or with that of the region around it, does not stand out as an area.
  if (poly_color(box) >= POLY_NO_COLOR || (around && poly_color(*around) == poly_color(box))) return false;
  bool has_text = false;
  poly_tree_visit(static_cast<const POLY_BASE&>(box), [&has_text](const POLY_BASE& node) {
    const POLY_REGN* region = as_region(&node);
    has_text = has_text || (region && (region->type == TEXT_REGN || region->type == TABLE_REGN));
    return !has_text;
  });
  return !has_text;
}

// Whether text or a table stands in the way of a drawing there.
bool holds_text(const I2BOX& area, const POLY_BASE* parent) {
  constexpr i64 MOST = 4;  // a quarter of it: a chart has its labels
  // Overlaps are summed child by child. In an area of 400 by 200, more than 20000 pixels of them
  // prevent the drawing. Plain boxes are left out, being what the drawing is made of. Without a
  // parent the sum stays 0 and nothing prevents it.
  i64 text = 0;
  if (parent)
    for (const POLY_BASE* child : parent->children)
      if (const POLY_REGN* region = as_region(child);
          region && !is_graphic(*region) && !(region->type == BOX_REGN && is_plain_area(*region)))
        text += region->box.overlaps(area) ? i64{region->box.h_overlap(area)} * region->box.v_overlap(area) : 0;
  return MOST * text > area_of(area);
}

}  // namespace

bool knows_its_regions(u32 descriptor) { return (descriptor & OTHER_KINDS) == NO_OTHERS; }

void retype_cells(POLY_LIST& tree, u32 descriptor) {
  constexpr std::size_t LEAST_CELLS = 7, MOST_CELLS = 9;
  // Dissolving waits until the visit has ended, as it deletes nodes that the visit is still
  // working on.
  std::vector<POLY_REGN*> ended;
  for_each_node(tree, [&](POLY_BASE& node) {
    POLY_REGN* region = as_region(&node);
    if (!region) return true;
    if (region->type == TABLE_REGN) return false;
    if (region->type == CELL_REGN) region->type = BOX_REGN;
    if (region->type != CONT_TABLE_REGN) return true;
    // A container is visited before its cells, so these still have the type CELL_REGN here; in one
    // that is to be dissolved, they become boxes afterwards.
    const std::vector<POLY_REGN*> cells = cells_of(*region);
    if (cells.size() < LEAST_CELLS || cells.size() > MOST_CELLS || knows_its_regions(descriptor)) {
      ended.push_back(region);
      return true;
    }
    region->type = GRAPHIC_REGN;
    for (POLY_REGN* cell : cells) dissolve_into(*cell, tree, *region);
    return false;
  });
  // Inner ones first: what they held then goes up with the rest.
  for (std::size_t i = ended.size(); i-- > 0;) dissolve_node(*ended[i], tree);
}

void retype_boxes(const CPage& page, POLY_LIST& tree) {
  for_each_node(tree, [&page](POLY_BASE& node) {
    POLY_REGN* box = as_region(&node);
    if (!box) return true;
    if (box->type == TABLE_REGN) return false;
    if (box->type != BOX_REGN || box->text_state == STATE_NO) return true;
    if (const POLY_REGN* around = as_region(box->parent);
        around && (around->type == CONT_TABLE_REGN || around->type == CELL_REGN)) {
      // The type spreads downwards: a box directly inside this one finds a cell around it when its
      // turn comes, and becomes a cell too.
      box->type = CELL_REGN;
      return true;
    }
    if (box->children.empty() || lies_in_table_zone(page, box->box)) return true;
    CONTENT_SUMS sums;
    for (const POLY_BASE* child : box->children) region_statistics(*child, sums);
    // Lines weigh only a third: 3000 of lines, 500 of pictures and 200 of graphics make 1700. The
    // sum has to pass two tests, one against the text and one against the size of the box.
    const i64 others = sums.line_area / 3 + sums.picture_area + sums.graphic_area;
    const f64 weighed = static_cast<f64>(others) * pparse_PDF_grtextratioinbox;
    const f64 share = static_cast<f64>(area_of(box->box)) * pparse_PDF_grratioinbox;
    if (static_cast<f32>(weighed) > static_cast<f32>(sums.text_area) &&
        static_cast<f32>(others) > static_cast<f32>(share))
      become_picture(*box, sums);
    return true;
  });
}

void retype_box_stacks(const CPage& page, POLY_LIST& tree) {
  join_stacks<false>(page, tree);
  join_stacks<true>(page, tree);
}

void join_plain_areas(POLY_LIST& tree) {
  constexpr i32 NEAR = 100;
  constexpr std::size_t LEAST = 3;
  for (std::vector<POLY_REGN*>& boxes : boxes_by_parent(tree)) {
    POLY_BASE* const parent = boxes.front()->parent;
    std::erase_if(boxes, [](const POLY_REGN* box) { return !is_plain_area(*box); });
    if (boxes.size() < LEAST) continue;
    const i32 count = static_cast<i32>(boxes.size());
    BoxIndex places;
    places.assign(count, [&boxes](i32 i) { return boxes[static_cast<std::size_t>(i)]->box; });
    MERGING_SETS sets(boxes.size());
    std::vector<std::vector<POLY_REGN*>> groups(boxes.size());
    for (i32 i = 0; i < count; ++i) {
      // Nearness is passed on from box to box. Boxes at 0 to 50, 120 to 170 and 240 to 290 lie 70
      // apart, so neighbours are merged and the three make one group, though the outer two are 190
      // apart.
      I2BOX around = places[i];
      around.outset(NEAR);
      places.for_each(around, [&sets, i](i32 j) { sets.merge(i, j); });
    }
    // A group stands at the index that find() gives for its members; the other slots stay empty
    // and fail the size test.
    for (i32 i = 0; i < count; ++i)
      groups[static_cast<std::size_t>(sets.find(i))].push_back(boxes[static_cast<std::size_t>(i)]);
    for (const std::vector<POLY_REGN*>& group : groups) {
      if (group.size() < LEAST) continue;
      I2BOX all;
      for (const POLY_REGN* box : group) all |= box->box;
      if (holds_text(all, parent)) continue;
      POLY_REGN& drawing = add_drawing(all, parent, tree);
      for (POLY_REGN* box : group) move_node(*box, tree, drawing);
    }
  }
}

}  // namespace zenk
