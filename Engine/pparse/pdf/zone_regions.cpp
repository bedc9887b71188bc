/*
 * Turns a page's zones into regions and hangs each below the innermost region of the tree that
 * covers it. A region is built from the zone's rectangles, given its kind, filled with the letters
 * whose centres lie inside, and then inserted, which also draws in the neighbours it covers. On
 * success the tree owns it; a region that nothing holds is handed back and ends in the caller.
 * Letters leave their shared list when taken, so where zones overlap the earlier one gets them.
 */
#include "Engine/pparse/pdf/zone_regions.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "Core/ocrclass/regions/rectangle_union.h"

namespace zenk {
namespace {

constexpr i32 NOT_READ_HERE = 3, ONLY_CHECK_MARKS = 4;  // filling methods

I2BOX widened(I2BOX box, i32 by) {
  box.outset(by);
  return box;
}
I2COORD centre_of(const I2BOX& box) {
  return {static_cast<i16>((box.x0 + box.x1) / 2), static_cast<i16>((box.y0 + box.y1) / 2)};
}
bool is_text(const POLY_BASE& node) {
  const POLY_REGN* region = as_region(&node);
  return region && region->type == TEXT_REGN;
}

// --- Insertion ---

bool holds(const POLY_BASE& node, const POLY_REGN& region, bool fixed) {
  const POLY_REGN* around = as_region(&node);
  if (!around) return false;
  // Either measure is enough. A region of 100 by 20 has area 2000 and needs only 1600 shared, as a
  // flat one may stick out by four rows. For 100 by 200 the 95 percent, 19000 of 20000, is the
  // milder test.
  const i32 shared = std::abs(vect_overlap(*around, region)), area = std::abs(region.area);
  if (shared < 0.95 * area && shared < area - 4 * region.box.width()) return false;
  // A fixed region goes neither into text nor into anything below text, so the whole way up is
  // checked, from the node itself.
  for (const POLY_BASE* above = &node; fixed && above; above = above->parent)
    if (is_text(*above)) return false;
  return true;
}

// The innermost node that holds the region, and of several the first.
POLY_REGN* find_holder(POLY_LIST& tree, const POLY_REGN& region, bool fixed) {
  // The tree is walked depth first with a stack of its own, and a node is tested only after its
  // children, which is why the innermost holder comes out first. Branches whose box, widened by 7,
  // does not contain the region are skipped whole.
  constexpr i32 SLACK = 7;
  const auto may_hold = [&region](const POLY_BASE& node) {
    return node.box.overlaps(region.box) && widened(node.box, SLACK).contains(region.box);
  };
  struct OPEN {
    POLY_BASE *node, *next;  // the child to look at next
  };
  for (POLY_BASE* top : tree) {
    if (!may_hold(*top)) continue;
    std::vector<OPEN> path{{top, top->children.front()}};
    while (!path.empty()) {
      auto& [node, next] = path.back();
      while (next && !may_hold(*next)) next = node->children.get_next(next);
      if (next) {
        // The place in this node moves on before the child is opened, so that the walk later
        // resumes with the next sibling. The references into the stack may be invalid after the
        // push, hence the child is copied out and the loop starts over.
        POLY_BASE* child = std::exchange(next, node->children.get_next(next));
        path.push_back({child, child->children.front()});
        continue;
      }
      if (holds(*node, region, fixed)) return as_region(node);
      path.pop_back();
    }
  }
  return nullptr;
}

// --- Flattening ---

bool is_settled(const POLY_BASE& node) {
  // Letters, pieces of lines, and text or graphics whose state is a firm yes are kept; a text
  // region still undecided is not.
  const POLY_REGN* region = as_region(&node);
  return poly_test_flag(node, POLY_CLUMP) || poly_test_flag(node, POLY_PART_OF_LINE) ||
         (region && ((region->type == TEXT_REGN && region->text_state == STATE_YES) ||
                     (is_graphic(*region) && region->block_state == STATE_YES)));
}

// Nothing but letters, pieces of lines and what is settled stays in a region.
void flatten(POLY_REGN& region, POLY_LIST& tree) {
  // The children are copied to a vector because dissolving changes the list being walked. That
  // vector grows during the loop, so it is read by index. Settled nodes are kept themselves, but
  // their content is flattened in its turn.
  std::vector<POLY_BASE*> open{&region};
  while (!open.empty()) {
    POLY_BASE& node = *open.back();
    open.pop_back();
    // What an ended node held has come up, and is looked at in turn.
    std::vector<POLY_BASE*> content(node.children.begin(), node.children.end());
    for (std::size_t i = 0; i < content.size(); ++i) {
      POLY_BASE* const child = content[i];
      if (is_settled(*child)) continue;
      content.insert(content.end(), child->children.begin(), child->children.end());
      dissolve_node(*child, tree);
    }
    for (POLY_BASE* child : node.children)
      if (!child->children.empty()) open.push_back(child);
  }
}

// --- Zones ---

std::unique_ptr<POLY_REGN> region_of_rects(std::span<const tagRECT> rects) {
  std::vector<I2BOX> boxes;
  for (const tagRECT& rect : rects) boxes.push_back(to_box(rect));
  POLY_LIST outlines = rect_union_outlines(boxes);
  // Only the first outline becomes the region, and its children are deleted, so holes between the
  // rectangles count as inside.
  POLY_REGN* first = as_region(outlines.front());
  if (!first) return nullptr;
  // The outline must leave the list before the pointer takes it over, or it would have two owners.
  outlines.unlink(first);
  poly_delete_children(first->children);
  first->parent = nullptr;
  return std::unique_ptr<POLY_REGN>(first);
}

void set_states(POLY_REGN& region, REGION_STATE text, REGION_STATE table, REGION_STATE block) {
  region.text_state = text, region.table_state = table, region.block_state = block;
}

// What the kind of a zone makes of its region; whether its content is to be flattened.
bool set_kind(POLY_REGN& region, const CZone& zone) {
  // Expects the caller to have set a default type, which kinds not named here keep. Flow zones are
  // text, but only a table or a user's zone settles the states. Only a user's flow zone has its
  // content flattened.
  const bool from_user = zone.zflags & ZONE_FROM_USER;
  if (zone.type == WT_TABLE || zone.type == WT_FLOW) {
    region.type = TEXT_REGN;
    const bool is_settled_text = zone.type == WT_TABLE || from_user;
    if (is_settled_text) set_states(region, STATE_YES, STATE_NO, STATE_NO);
    return zone.type == WT_FLOW && from_user;
  }
  // This is asked before the turned kinds, so a found zone that is not read here has its text
  // state set to no, even when its text is turned.
  if (zone.filling_method == NOT_READ_HERE && !from_user) {
    region.type = NOISE_REGN;
    set_states(region, STATE_NO, STATE_NO, STATE_NO);
  } else if (zone.type == WT_LEFTTEXT || zone.type == WT_RIGHTTEXT) {
    region.type = NOISE_REGN;
    set_states(region, STATE_UNDECIDED, STATE_NO, STATE_NO);
  }
  return false;
}

// The page's letters by their places.
class LETTERS {
 public:
  // A letter's position in the vector is its key in the index and stays the same for the life of
  // the object, even after the letter has left the list.
  explicit LETTERS(POLY_LIST& list) : list_(list), nodes_(list.begin(), list.end()) {
    places_.assign(static_cast<i32>(nodes_.size()), [this](i32 i) { return nodes_[static_cast<std::size_t>(i)]->box; });
  }
  // Takes those whose centre lies in the box and passes the test out of the list.
  template <class TEST>
  std::vector<POLY_BASE*> take(const I2BOX& area, TEST&& belongs) {
    // Hits are gathered first and taken afterwards, so the index does not change while it is
    // searched. Sorting the keys brings the letters back into the order of the list.
    std::vector<i32> found;
    places_.for_each(area, [&](i32 i) {
      const I2COORD centre = centre_of(nodes_[static_cast<std::size_t>(i)]->box);
      if (area.contains(centre) && belongs(centre)) found.push_back(i);
    });
    std::ranges::sort(found);
    std::vector<POLY_BASE*> taken;
    for (const i32 i : found) {
      taken.push_back(nodes_[static_cast<std::size_t>(i)]);
      list_.unlink(taken.back());
      // An empty box keeps later searches from finding a letter that has been taken, which may
      // even have been deleted since.
      places_.set(i, {});
    }
    return taken;
  }

 private:
  POLY_LIST& list_;
  std::vector<POLY_BASE*> nodes_;
  BoxIndex places_;
};

// Text in turned cells is read by others.
void drop_turned_cells(const CZone& zone, LETTERS& letters) {
  for (int i = 0; zone.table && i < zone.table->GetCellNumber(); ++i) {
    CELL_INFO cell;
    if (!zone.table->GetCellInfo(i, cell) || (cell.type != WT_LEFTTEXT && cell.type != WT_RIGHTTEXT)) continue;
    // Cell rectangles count from the corner of the zone. In a zone at 300, 400 a cell from 10, 20
    // to 60, 120 covers 310, 420 to 360, 520 on the page.
    const I2BOX area(cell.rect.left + zone.rect.left, cell.rect.top + zone.rect.top, cell.rect.right + zone.rect.left,
                     cell.rect.bottom + zone.rect.top);
    for (POLY_BASE* letter : letters.take(area, [](I2COORD) { return true; })) delete letter;
  }
}

// Sides of turned text reach to its region where that is a little larger.
void widen_turned_zone(CPage& page, int index, const POLY_REGN& region) {
  constexpr i32 NEAR = 5;
  const CZone& zone = page.OCRZone(index);
  const bool is_turned = zone.type == WT_LEFTTEXT || zone.type == WT_RIGHTTEXT;
  // Only zones tied to no user zone, or to an automatic one, may change; what the user drew
  // otherwise keeps its sides.
  const bool is_found =
      zone.user_zone < 0 || (zone.user_zone < page.UserZoneCount() && page.UserZone(zone.user_zone).type == WT_AUTO);
  if (!is_turned || !is_found) return;
  tagRECT rect = zone.rect;
  const I2BOX& box = region.box;
  // Sides move only outwards and by less than 5 pixels: with the zone's left at 100, a region at
  // 97 draws it there, while one at 95 leaves it alone.
  if (box.x0 < rect.left && rect.left - box.x0 < NEAR) rect.left = box.x0;
  if (box.y0 < rect.top && rect.top - box.y0 < NEAR) rect.top = box.y0;
  if (box.x1 > rect.right && box.x1 - rect.right < NEAR) rect.right = box.x1;
  if (box.y1 > rect.bottom && box.y1 - rect.bottom < NEAR) rect.bottom = box.y1;
  page.SetOCRZoneRect(index, rect);
}

// The nearest coloured node decides, from the region itself upwards, so the region must already
// hang in the tree. Without a colour on the way nothing changes.
void take_colour_around(POLY_REGN& region, bool is_one_bit) {
  for (const POLY_BASE* above = &region; above; above = above->parent)
    if (const i32 colour = poly_color(*above); colour < POLY_NO_COLOR) {
      poly_set_color(region, colour);
      if (is_one_bit && colour == 0) region_set_flags(region, POLY_REGN::INVERSE);
      return;
    }
}

}  // namespace

std::unique_ptr<POLY_REGN> insert_region(std::unique_ptr<POLY_REGN> region, POLY_LIST& tree, bool fixed) {
  constexpr i32 SLACK = 4;
  POLY_REGN* const holder = find_holder(tree, *region, fixed);
  if (!holder) return region;
  const I2BOX around = widened(region->box, SLACK);
  // The covered children are gathered before the region joins the holder, since adding and moving
  // both change the list that is walked here. Text stays with the holder when the region is fixed.
  std::vector<POLY_BASE*> inner;
  for (POLY_BASE* child : holder->children) {
    const POLY_REGN* other = as_region(child);
    if (other && around.contains(other->box) && !(fixed && is_text(*other)) &&
        std::abs(vect_overlap(*region, *other)) > 0.95 * std::abs(other->area))
      inner.push_back(child);
  }
  POLY_REGN* const inserted = region.release();
  poly_add_child(*holder, inserted);
  for (POLY_BASE* child : inner) move_node(*child, tree, *inserted);
  return nullptr;
}

POLY_REGN* table_region(const CZone& zone, POLY_LIST& tree) {
  constexpr i32 NEAR = 5, SIZE_SLACK = 10;
  const I2BOX rect = to_box(zone.rect);
  POLY_REGN* found = nullptr;
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](POLY_BASE& node) {
      POLY_REGN* region = as_region(&node);
      if (region && region->type == CONT_TABLE_REGN && region->box.overlaps(rect) &&
          widened(region->box, NEAR).contains(rect))
        found = region;  // inner ones come later
    });
  // A found table region is reused only if it is hardly larger than the zone. For a zone from 100
  // to 500, one from 92 to 508 will do, but one that begins at 85 leads to a new region.
  if (found && widened(rect, SIZE_SLACK).contains(found->box)) {
    reshape_to_box(*found, found->box);
    // With the type changed, the search above no longer finds this region for another zone.
    found->type = TABLE_REGN;
    // Dissolving a cell changes the children of the table, so the cells are gathered first.
    std::vector<POLY_BASE*> cells;
    for (POLY_BASE* child : found->children)
      if (const POLY_REGN* cell = as_region(child); cell && cell->type == CELL_REGN) cells.push_back(child);
    for (POLY_BASE* cell : cells) dissolve_into(*cell, tree, *found);
  } else {
    std::unique_ptr<POLY_REGN> made = region_of_box(rect, TABLE_REGN);
    // The plain pointer is kept because ownership moves on in the next line. If nothing takes the
    // region, it is destroyed there and the pointer must not be used.
    found = made.get();
    if (insert_region(std::move(made), tree, false)) return nullptr;
  }
  found->user_zone = zone.user_zone;
  found->zone_attr = std::max(zone.value_b, 1);
  return found;
}

void make_zone_regions(CPage& page, POLY_LIST& tree, POLY_LIST& letter_list, bool is_one_bit) {
  LETTERS letters(letter_list);
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    // This is a copy, as the page's own zone is changed further down.
    const CZone zone = page.OCRZone(i);
    if (zone.type == WT_FLOW && zone.filling_method == ONLY_CHECK_MARKS) continue;
    std::unique_ptr<POLY_REGN> made = region_of_rects(zone.rects);
    if (!made) continue;
    POLY_REGN& region = *made;
    region.type = CONT_REGN;
    region.reading_order = i;
    region.user_zone = zone.user_zone;
    region.zone_attr = std::max(zone.value_b, 1);
    const bool flattens = set_kind(region, zone);
    // Letters of turned cells must go before the region takes what lies inside it.
    if (zone.type == WT_TABLE) drop_turned_cells(zone, letters);
    // The box alone would not do, since a region of several rectangles may have notches with
    // letters that belong elsewhere.
    const auto is_inside = [&region](I2COORD point) { return vect_point_inside(region, point) != 0; };
    for (POLY_BASE* letter : letters.take(region.box, is_inside)) {
      poly_add_child(region, letter);
      // The flag marks the letter as settled, so the flattening below leaves it in place.
      poly_set_flag(*letter, POLY_CLUMP);
      region.clumps.append_at_end(clump_from_outline(*as_outline(letter)).release());
    }
    widen_turned_zone(page, i, region);
    if (insert_region(std::move(made), tree, true)) continue;  // nothing takes it: it ends here, with its letters
    // Flattening has to follow the insertion, which is what brings older regions in as children.
    // The reference still holds, because the tree now owns the region.
    if (flattens) flatten(region, tree);
    // Tables are left out here, so the region that was noted for them earlier is not replaced.
    if (zone.type != WT_TABLE) page.SetOCRZoneRegion(i, &region);
    take_colour_around(region, is_one_bit);
  }
}

void make_user_zone_regions(const CPage& page, POLY_LIST& tree) {
  for (int i = 0; i < page.UserZoneCount(); ++i) {
    const CZone& zone = page.UserZone(i);
    const bool has_marks = zone.type == WT_FLOW && zone.filling_method == ONLY_CHECK_MARKS;
    // The range test relies on the order of the zone types. Flow zones pass only when they hold
    // nothing but check marks, and these become noise.
    if (!has_marks && (zone.type < WT_GRAPHIC || zone.type > WT_FORM)) continue;
    std::vector<I2BOX> boxes;
    for (const tagRECT& rect : zone.rects) boxes.push_back(to_box(rect));
    POLY_LIST outlines = rect_union_outlines(boxes);
    // Unlike the page's zones, each separate outline gets a region of its own here, all with the
    // same user zone.
    while (POLY_BASE* node = outlines.pop_front()) {
      std::unique_ptr<POLY_REGN> region(as_region(node));
      region->parent = nullptr;
      region->user_zone = i;
      region->zone_attr = std::max(zone.value_b, 1);
      if (zone.type == WT_GRAPHIC) {
        region->type = GRAPHIC_REGN;
        set_states(*region, STATE_NO, STATE_NO, STATE_YES);
      } else if (zone.type == WT_AUTO) {
        region->type = CONT_REGN;
        set_states(*region, STATE_UNDECIDED, STATE_UNDECIDED, STATE_UNDECIDED);
      } else {
        region->type = NOISE_REGN;
        set_states(*region, STATE_NO, STATE_NO, STATE_NO);
      }
      insert_region(std::move(region), tree, true);
    }
  }
}

}  // namespace zenk
