/*
 * Makes regions of the filled rectangles in an outline tree and lifts frames and zone borders out,
 * leaving their content in the tree. make_box_regions goes from the top down, because the region
 * around a node decides both the size limits and whether the node is a frame. lift_frames looks
 * only at outlines directly inside box or cell regions, so it finds nothing before such regions
 * exist. All three entry points change the tree in place, and so collect or copy nodes before they
 * move them.
 */
#include "Engine/pparse/pdf/box_regions.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>

#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Engine/pparse/pdf/colour_bands.h"

namespace zenk {
namespace {

constexpr i32 NO_BACKGROUND = POLY_NO_COLOR;
constexpr i32 BLACK = 0, WHITE = 255;

const CPage* page_of(const PIXELS& image) {
  const CImage* pixels = image.get_cimage();
  return pixels ? pixels->GetParentPage() : nullptr;
}

i32 colour_on(const PIXELS& image, const POLY_BASE& outline) {
  // A bitonal image has just two colours, and the inverse flag tells which one the outline has;
  // otherwise the stored colour counts.
  if (image.bits_per_pixel() != 1) return poly_color(outline);
  return poly_test_flag(outline, POLY_INVERSE) ? WHITE : BLACK;
}

struct LIMITS {
  i32 width, height, area;
};
LIMITS limits_of(const PIXELS& image, const POLY_BASE* parent) {
  const i32 x = image.x_resolution(), y = image.y_resolution();
  const POLY_REGN* region = as_region(parent);
  if (region && region->type == BOX_REGN) return {x / 18, y / 18, x * y / 80};
  const bool is_cell = region && (region->type == CONT_TABLE_REGN || region->type == CELL_REGN);
  // Limits fall with nesting. At 300 dpi a plain parent asks for more than 25 by 25 pixels and an
  // area over 3000, a table or cell for an area over 2250, and a box for 16 by 16 and 1125.
  return {(x + 6) / 12, (y + 6) / 12, x * y / (is_cell ? 40 : 30)};
}

bool is_filled(const POLY_BASE& node) {
  constexpr f64 NEARLY = 1.05;
  const f64 own = std::abs(node.area), box = static_cast<f64>(area_of(node.box));
  // Either area may exceed the other by 5 percent: in a box of 1000 pixels an outline needs at
  // least 953.
  return box <= own * NEARLY && own <= box * NEARLY;
}

bool is_large_enough(const POLY_BASE& node, const LIMITS& limits, i32 background) {
  return node.kind == POLYT_STEP && node.box.width() > limits.width && node.box.height() > limits.height &&
         std::abs(node.area) > limits.area && !poly_test_flag(node, POLY_PART_OF_LINE) &&
         (background == NO_BACKGROUND || poly_color(node) != background);
}

bool is_box(const POLY_BASE& node, const PIXELS& image, const LIMITS& limits, i32 background) {
  // The cheap tests on box and area come first, so that few nodes reach the walk along the outline
  // and the look at the pixels.
  if (!is_large_enough(node, limits, background) || !is_filled(node)) return false;
  // A fiftieth of the height and of the width, at least 5: a box 600 high and 200 wide gives 12
  // and 5.
  const I2COORD margins{clamp_i16(std::max(node.box.height() / 50, 5)), clamp_i16(std::max(node.box.width() / 50, 5))};
  return outline_is_rectangular(*as_outline(&node), margins) && has_one_colour(image, node.box, poly_color(node));
}

// --- Frames ---

std::array<i32, 4> insets(const I2BOX& inner, const I2BOX& outer) {
  // Left, top, right, bottom; a side that sticks out counts as 0.
  return {std::max(inner.x0 - outer.x0, 0), std::max(inner.y0 - outer.y0, 0), std::max(outer.x1 - inner.x1, 0),
          std::max(outer.y1 - inner.y1, 0)};
}

// Whether the outline is the frame of the box that it lies in. Learns the frame's width and colour from the first one.
bool is_frame_of(const POLY_BASE& outline, POLY_REGN& box) {
  constexpr i32 THICKEST = 25, NEAR = 5, SLACK = 2;
  // The two zone values of the box serve as memory between calls: a is the width of its frame, b
  // the colour.
  const i32 width = box.zone_value_a, frame_colour = box.zone_value_b;
  const I2BOX &inner = outline.box, &outer = box.box;
  // Once the colour is known, one near side is enough for an outline of that colour. With a width
  // of 8, a left edge 9 pixels in still counts, and 10 does not.
  if (frame_colour < POLY_NO_COLOR && poly_color(outline) == frame_colour)
    return inner.x0 < outer.x0 + SLACK + width || inner.y0 < outer.y0 + SLACK + width ||
           inner.x1 > outer.x1 - width - SLACK || inner.y1 > outer.y1 - width - SLACK;
  // Another child with content of its own and a colour other than the frame's shows that the box
  // holds more than one framed area.
  for (const POLY_BASE* other : box.children)
    if (other != &outline && !poly_test_flag(*other, POLY_PART_OF_LINE) && !other->children.empty() &&
        poly_color(*other) != frame_colour)
      return false;
  const std::array<i32, 4> found = insets(inner, outer);
  const auto count_near = [&found](i32 value) {
    return std::ranges::count_if(found, [value](i32 inset) { return std::abs(inset - value) <= NEAR; });
  };
  if (width != 0) return count_near(width) == 4;
  std::array<i32, 4> sorted = found;
  std::ranges::sort(sorted);
  // The mean of the two middle insets, so one odd side does not spoil the width. Insets 4, 5, 6
  // and 40 give 5: three sides are near, so the width is learned, yet this outline is no frame, as
  // that takes all four.
  const i32 middle = (sorted[1] + sorted[2]) / 2;
  if (middle > THICKEST) return false;
  if (count_near(middle) >= 2) {
    box.zone_value_a = static_cast<u16>(middle);
    // The colour is read from the box while it still has that of its rim; make_box_regions then
    // gives the box the colour of what the frame encloses.
    box.zone_value_b = static_cast<u16>(poly_color(box));
  }
  return count_near(middle) == 4;
}

// A chain of a few long straight sides: of a frame with a part cut off, for one.
bool has_few_short_sides(const POLY_STEP& outline) {
  constexpr i32 SHORT = 10, MOST_SHORT = 5, LEAST_SIDE = 31, MEAN_SIDE = 101;
  i32 changes = 0, short_sides = 0, shortest = 2147483647;
  for (i32 i = 0; i < outline.count;) {
    const i32 side = count_equal_steps(outline, i, step_code_at(outline, i));
    if (side < SHORT)
      ++short_sides;
    else
      shortest = std::min(shortest, side);
    i += side;
    changes += i < outline.count;
  }
  // A rectangle of 400 by 300 that starts at a corner has 1400 steps and 3 changes, so a mean side
  // of 350. Sides under 10 are counted but do not lower the shortest. An empty chain fails on its
  // mean of 0.
  return short_sides < MOST_SHORT && shortest >= LEAST_SIDE && outline.count / (changes + 1) >= MEAN_SIDE;
}

bool runs_along_its_box(const POLY_STEP& outline) {
  constexpr i32 NEAR = 2, MISSING = 10;
  const I2BOX& box = outline.box;
  // The area missing from the box must stay under ten times its longer side: under 4000 pixels for
  // 400 by 300.
  if (area_of(box) - std::abs(outline.area) >= 10 * std::max(box.width(), box.height())) return false;
  i32 left = 0, right = 0, top = 0, bottom = 0;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    left += x - box.x0 <= NEAR, right += box.x1 - x <= NEAR;
    top += y - box.y0 <= NEAR, bottom += box.y1 - y <= NEAR;
  });
  // Each side needs nearly its full length in steps within 2 pixels of it. A step near a corner
  // counts for both sides there.
  return std::min(left, right) > box.height() - MISSING && std::min(top, bottom) > box.width() - MISSING;
}

bool is_user_zone(const CPage* page, const I2BOX& box) {
  for (int i = 0; page && i < page->UserZoneCount(); ++i)
    if (page->UserZone(i).rect == to_rect(box)) return true;
  return false;
}

}  // namespace

void make_box_regions(POLY_LIST& tree, const PIXELS& image, i32 background) {
  const CPage* page = page_of(image);
  struct OPEN {
    POLY_BASE* parent;   // null: the tree itself
    bool is_frame_done;  // its content has been looked at, and goes up
  };
  // Lists still to be searched; the last one pushed is taken first, which the two entries for a
  // frame rely on.
  std::vector<OPEN> open{{nullptr, false}};
  while (!open.empty()) {
    const auto [parent, is_frame_done] = open.back();
    open.pop_back();
    if (is_frame_done) {
      dissolve_node(*parent, tree);
      continue;
    }
    POLY_LIST& list = parent ? parent->children : tree;
    const LIMITS limits = limits_of(image, parent);
    // A copy, because the loop replaces nodes in the list that it would otherwise be walking.
    const std::vector<POLY_BASE*> nodes(list.begin(), list.end());
    for (POLY_BASE* node : nodes) {
      if (!is_box(*node, image, limits, background)) {
        if (!node->children.empty()) open.push_back({node, false});
        continue;
      }
      POLY_REGN* around = as_region(parent);
      if (around && (around->type == BOX_REGN || around->type == CELL_REGN) && is_frame_of(*node, *around)) {
        poly_set_color(*around, colour_on(image, *node));
        // Pushed in reverse: the entry on top searches the frame's content, and all that this
        // search opens is handled before the lower entry dissolves the frame.
        open.push_back({node, true});
        open.push_back({node, false});
        continue;
      }
      POLY_REGN* box = region_of_box(node->box, is_user_zone(page, node->box) ? CONT_REGN : BOX_REGN).release();
      poly_set_color(*box, colour_on(image, *node));
      region_set_flags(*box, POLY_REGN::INVERSE, image.bits_per_pixel() == 1 && poly_color(*box) == BLACK);
      box->parent = parent;
      list.insert_before(node, box);
      list.unlink(node);
      // The children move to the new region before the old node is deleted, as they have to
      // outlive it.
      poly_add_children(*box, node->children);
      delete node;
      // The new region is searched as a parent in its turn, with the smaller limits if it is a
      // BOX_REGN.
      open.push_back({box, false});
    }
  }
}

void lift_frames(POLY_LIST& tree, const PIXELS& image, i32 background) {
  const LIMITS limits{image.x_resolution() / 12, image.y_resolution() / 12,
                      image.x_resolution() * image.y_resolution() / 30};
  // Gathered first and dissolved after the walk, since dissolving changes the tree being visited.
  std::vector<POLY_BASE*> frames;
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](POLY_BASE& node) {
      const POLY_REGN* around = as_region(node.parent);
      if (!around || (around->type != BOX_REGN && around->type != CELL_REGN)) return;
      if (!is_large_enough(node, limits, background)) return;
      const POLY_STEP& outline = *as_outline(&node);
      // A filled outline must follow its box on all four sides; one that leaves much of its box
      // empty passes with few, long sides.
      if (is_filled(node) ? runs_along_its_box(outline) : has_few_short_sides(outline)) frames.push_back(&node);
    });
  for (std::size_t i = frames.size(); i-- > 0;) dissolve_node(*frames[i], tree);
}

void lift_user_zone_outlines(POLY_LIST& tree, const PIXELS& image, i32 page_colour) {
  const CPage* page = page_of(image);
  if (!page || tree.empty()) return;
  std::vector<const CZone*> zones;
  bool has_parts = false;
  for (int i = 0; i < page->UserZoneCount(); ++i) {
    const CZone& zone = page->UserZone(i);
    // Zones of a single rectangle are passed over here, and without a zone of several the function
    // ends below.
    if (zone.type != WT_AUTO || zone.rects.size() == 1) continue;
    zones.push_back(&zone);
    has_parts |= zone.rects.size() > 1;
  }
  if (!has_parts) return;

  POLY_BASE& top = *tree.front();
  std::vector<POLY_BASE*> outlines, marked;
  for (POLY_BASE* child : top.children)
    if (child->kind == POLYT_STEP) outlines.push_back(child);
  const auto runs_along = [](const POLY_STEP& outline, const CZone& zone) {
    bool found = false;
    for_each_step(outline, [&](i32 x, i32 y, int) {
      for (const tagRECT& r : zone.rects) {
        const bool in_rows = r.top <= y && y <= r.bottom, in_columns = r.left <= x && x <= r.right;
        found |= (in_rows && (x == r.left || x == r.right)) || (in_columns && (y == r.top || y == r.bottom));
      }
    });
    return found;
  };
  for (const CZone* zone : zones) {
    i64 area = 0;
    for (const tagRECT& rect : zone->rects) area += i64{rect.width()} * rect.height();
    const auto same = std::ranges::find_if(outlines, [&](const POLY_BASE* outline) {
      // An outline with the zone's box and the summed area of its rectangles is taken for the
      // zone's own shape, and then no other outline is sought for that zone.
      return to_rect(outline->box) == zone->rect && std::abs(i64{outline->area}) == area;
    });
    if (same != outlines.end()) {
      marked.push_back(*same);
      continue;
    }
    for (POLY_BASE* outline : outlines) {
      const tagRECT box = to_rect(outline->box);
      const bool touches =
          std::ranges::any_of(zone->rects, [&](const tagRECT& r) { return !intersection(r, box).is_empty(); });
      const bool is_inside = std::ranges::any_of(zone->rects, [&](const tagRECT& r) {
        return r.left < box.left && r.top < box.top && box.right < r.right && box.bottom < r.bottom;
      });
      // Failing an exact match, an outline in the page colour goes if it meets the zone, is not
      // strictly inside one of its rectangles, and has at least one step on a rectangle's border.
      if (poly_color(*outline) == page_colour && touches && !is_inside && runs_along(*as_outline(outline), *zone))
        marked.push_back(outline);
    }
  }
  // Two zones can mark the same outline, and dissolving it twice would touch a node already gone.
  // Sorting the pointers only brings duplicates together.
  std::ranges::sort(marked);
  marked.erase(std::ranges::unique(marked).begin(), marked.end());
  for (POLY_BASE* outline : marked) {
    // Copied, as dissolving a hole changes the list of children; holes go before the outline that
    // holds them.
    const std::vector<POLY_BASE*> children(outline->children.begin(), outline->children.end());
    for (POLY_BASE* child : children)
      if (poly_test_flag(*child, POLY_HOLE)) dissolve_node(*child, tree);
    dissolve_node(*outline, tree);
  }
}

}  // namespace zenk
