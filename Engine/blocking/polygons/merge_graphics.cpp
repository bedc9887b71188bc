/*
 * Joins regions that overlap or belong together: box regions, pictures, and rules with the
 * pictures they lie beside. The functions change the job's lists and the region tree together;
 * what a region holds is moved first, and end_region comes last. Overlapping pictures are cut into
 * slab boxes and united by rect_union_outlines, with the common box in place of a union that is
 * not one outline. After a join the search goes back over earlier partners, because the kept
 * region has changed.
 */
#include "Engine/blocking/polygons/merge_graphics.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "Core/ocrclass/regions/polygon_boxes.h"
#include "Core/ocrclass/regions/rectangle_union.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/blocking/polygons/graphic_outline.h"
#include "host/page/page.h"

namespace zenk {

namespace {

i32 area_of(const I2BOX& box) { return box.width() * box.height(); }

bool may_be_merged(const POLY_REGN& region) { return is_picture(region) && region.block_state != STATE_YES; }

}  // namespace

// --- Boxes ---

void merge_region_into(POLYGON_JOB& job, POLY_REGN& kept, POLY_REGN& merged) {
  // When one of the two lies below the other, the children go to the parent of `merged`, which
  // must then exist. Given to `kept`, they could include `kept` itself or a region above it and
  // close a loop in the tree. The outline of `kept` is left to the caller.
  POLY_BASE& parent = lies_below(kept, merged) || lies_below(merged, kept) ? *merged.parent : kept;
  poly_add_children(parent, merged.children);
  end_region(job, merged);
}

namespace {

void draw_in(POLY_REGN& region, const POLY_REGN& other, i32 across, i32 along) {
  constexpr i32 SLIGHT = 4;  // pixels
  I2BOX box = region.box;
  const I2BOX& beside = other.box;
  // The caller makes sure that one overlap is slight, and the region gives way in that direction.
  // With y from 0 to 50, a neighbour that starts at 48 and `along` 2, y1 becomes 48. When both are
  // slight, the region loses width.
  if (across >= SLIGHT)
    (box.y0 <= beside.y0 ? box.y1 : box.y0) = clamp_i16(box.y0 <= beside.y0 ? box.y1 - along : box.y0 + along);
  else
    (box.x0 <= beside.x0 ? box.x1 : box.x0) = clamp_i16(box.x0 <= beside.x0 ? box.x1 - across : box.x0 + across);
  set_region_box(region, box);
}

}  // namespace

void resolve_box_overlaps(POLYGON_JOB& job) {
  constexpr i32 SLIGHT = 4;  // pixels
  REGION_LIST boxes = job.others;
  std::erase_if(boxes, [](const POLY_REGN* region) { return region->type != BOX_REGN || !region->parent; });
  for (POLY_REGN* box : boxes) {
    // A box has to cover the regions directly below it before pairs are compared, or a nested box
    // that sticks out would pass for an overlapping one.
    I2BOX grown = box->box;
    for (const POLY_BASE* child : box->children)
      if (as_region(child)) grown |= child->box;
    if (grown != box->box) set_region_box(*box, grown);
  }
  for (std::size_t i = 0; i < boxes.size(); ++i)
    for (std::size_t k = i + 1; k < boxes.size();) {
      POLY_REGN &a = *boxes[i], &b = *boxes[k];
      if (!a.box.overlaps(b.box) || a.box.contains(b.box) || b.box.contains(a.box)) {
        ++k;
        continue;
      }
      const bool a_is_smaller = area_of(a.box) < area_of(b.box);
      POLY_REGN &smaller = a_is_smaller ? a : b, &larger = a_is_smaller ? b : a;
      const i32 across = a.box.h_overlap(b.box), along = a.box.v_overlap(b.box);
      if (across < SLIGHT || along < SLIGHT) {
        draw_in(smaller, larger, across, along);
        ++k;
        continue;
      }
      merge_region_into(job, larger, smaller);
      set_region_box(larger, I2BOX(larger.box));
      // The survivor may be the one from `k`, so it takes place `i`. The search starts again at i
      // + 1, since the boxes passed so far were compared before the join.
      boxes[i] = &larger;
      boxes.erase(boxes.begin() + static_cast<std::ptrdiff_t>(k));
      k = i + 1;
    }
}

// --- Pictures ---

namespace {

// False when the boxes do not hang together; then the region keeps its outline.
bool set_union(POLY_REGN& region, const std::vector<I2BOX>& boxes) {
  const POLY_LIST outlines = rect_union_outlines(boxes);
  if (outlines.size() != 1) return false;
  set_region_outline(region, *as_polygon(outlines.front()));
  return true;
}

// The lists have to move before end_region takes the absorbed region away; callers set the outline
// afterwards.
void absorb_graphic(POLYGON_JOB& job, POLY_REGN& region, POLY_REGN& absorbed) {
  region_merge_lists(region, absorbed);
  end_region(job, absorbed);
}

}  // namespace

void merge_overlapping_graphics(POLYGON_JOB& job) {
  REGION_LIST graphics = job.others;
  std::erase_if(graphics, [](const POLY_REGN* region) { return !may_be_merged(*region) || !region->parent; });
  for (std::size_t i = 0; i < graphics.size(); ++i)
    for (std::size_t k = i + 1; k < graphics.size();) {
      POLY_REGN &a = *graphics[i], &b = *graphics[k];
      const bool is_one = a.box.overlaps(b.box) && vect_overlap(a, b) != 0 && !lies_below(a, b);
      if (!is_one) {
        ++k;
        continue;
      }
      std::vector<I2BOX> boxes = vect_to_slab_boxes(a);
      const std::vector<I2BOX> others = vect_to_slab_boxes(b);
      boxes.insert(boxes.end(), others.begin(), others.end());
      if (!set_union(a, boxes)) set_region_box(a, I2BOX(a.box) |= b.box);
      const POLY_VECT* outline = &a;
      std::vector<I2COORD> vectors = outline->points;
      const I2COORD start = outline->start;
      absorb_graphic(job, a, b);
      set_region_points(a, start, std::move(vectors));  // the box has grown by more than the outline
      graphics.erase(graphics.begin() + static_cast<std::ptrdiff_t>(k));
      k = i + 1;
    }
}

void join_stacked_graphics(POLYGON_JOB& job) {
  // At 300 dpi this is 60 pixels: below a graphic that ends at y 500 the next must start between
  // 501 and 559. With widths of 400 and 300 they must also share more than 200 columns.
  const i32 gap = job.dpi / 5;
  const auto follows = [gap](const POLY_REGN& a, const POLY_REGN& b) {
    return a.box.y1 < b.box.y0 && b.box.y0 < a.box.y1 + gap && a.parent == b.parent &&
           a.box.h_overlap(b.box) > std::max(a.box.width(), b.box.width()) / 2;
  };
  const auto stands_between = [](const POLY_REGN& a, const POLY_REGN& b) {
    const I2BOX both = I2BOX(a.box) |= b.box;
    return std::ranges::any_of(a.parent->children, [&](const POLY_BASE* child) {
      return child != &a && child != &b && child->box.overlaps(both) && !a.box.contains(child->box) &&
             !b.box.contains(child->box);
    });
  };
  REGION_LIST graphics = job.others;
  std::erase_if(graphics, [](const POLY_REGN* region) { return !may_be_merged(*region) || !region->parent; });
  for (std::size_t i = 0; i < graphics.size(); ++i)
    for (std::size_t k = 0; k < graphics.size();) {
      POLY_REGN &a = *graphics[i], &b = *graphics[k];
      if (&a == &b || !follows(a, b) || stands_between(a, b)) {
        ++k;
        continue;
      }
      const I2BOX both = I2BOX(a.box) |= b.box;
      absorb_graphic(job, a, b);
      set_region_box(a, both);
      graphics.erase(graphics.begin() + static_cast<std::ptrdiff_t>(k));
      // The lower graphic may come earlier in the list, and erasing it there moves the upper one a
      // place forward. `k` starts over because the graphic now ends further down and may reach
      // another.
      if (k < i) --i;
      k = 0;
    }
}

// --- Pages made from zones ---

namespace {

struct CLUSTER {
  REGION_LIST regions;
  I2BOX box;
};

CLUSTER overlapping_regions(const POLYGON_JOB& job, const POLY_REGN& graphic) {
  constexpr std::size_t LEAST = 3;
  constexpr i64 SHARE = 18, MOST_GROWTH = 4, SMALL = 4, MOST_WIDENING = 2;
  CLUSTER cluster{{}, graphic.box};
  i64 areas = 0, inside = 0;
  for (POLY_REGN* other : job.others) {
    if (other == &graphic || other->type == BOX_REGN || !other->box.overlaps(graphic.box) ||
        other->box.contains(graphic.box) || !boxes_overlap_enough(graphic.box, other->box))
      continue;
    cluster.regions.push_back(other);
    cluster.box |= other->box;
    areas += other->area;
    inside += std::abs(vect_area_in_box(*other, graphic.box));
  }
  // Regions with an area of 36000 in all need more than 2000 of it inside the graphic, and a
  // graphic of 10000 allows a common box below 40000. An empty cluster tells the caller that
  // nothing is to be gathered.
  const i64 first_area = area_of(cluster.box);
  if (cluster.regions.size() < LEAST || inside <= areas / SHARE || first_area >= MOST_GROWTH * area_of(graphic.box))
    return {};
  const std::size_t count = cluster.regions.size();
  // Each region added here widens the box and is then contained in it, so the loop ends. The limit
  // stays tied to first_area: with 40000 only areas below 10000 join, however large the box
  // becomes. If it reaches 80000 that way, the whole cluster is given up, the first regions
  // included.
  for (bool has_grown = true; has_grown;) {
    has_grown = false;
    for (const REGION_LIST* list : {&job.others, &job.texts})
      for (POLY_REGN* other : *list) {
        if (other == &graphic || other->box.contains(cluster.box) || cluster.box.contains(other->box) ||
            !boxes_overlap_enough(cluster.box, other->box) || SMALL * other->area >= first_area)
          continue;
        if (std::ranges::find(cluster.regions, other) == cluster.regions.end()) cluster.regions.push_back(other);
        cluster.box |= other->box;
        has_grown = true;
      }
  }
  if (cluster.regions.size() > count && area_of(cluster.box) >= MOST_WIDENING * first_area) return {};
  return cluster;
}

bool gather_clusters(const POLYGON_JOB& job) {
  bool any = false;
  for (POLY_REGN* graphic : job.others) {
    if (!may_be_merged(*graphic)) continue;
    for (CLUSTER cluster = overlapping_regions(job, *graphic); !cluster.regions.empty();) {
      const I2BOX before = graphic->box;
      set_region_box(*graphic, cluster.box);
      for (POLY_REGN* region : cluster.regions) {
        // Regions move below the graphic in the tree but stay in the job's lists. One that has the
        // graphic below it is skipped, as the move would close a loop.
        if (lies_below(*graphic, *region) || !region->parent || region->parent == graphic) continue;
        region->parent->children.unlink(region);
        region->parent = nullptr;
        poly_add_child(*graphic, region);
      }
      any = true;
      // With an unchanged box the search would find the same cluster again and never end.
      if (graphic->box == before) break;
      cluster = overlapping_regions(job, *graphic);
    }
  }
  return any;
}

bool make_page_graphic(POLYGON_JOB& job, const PIXELS& image, POLY_LIST& tree) {
  const CPage* page = image.get_cpage();
  if (!page || page->UserZoneCount() != 0) return false;
  i64 sum = 0;
  for (const POLY_REGN* region : job.others)
    if (is_picture(*region)) sum += region->area;
  // An image of 2000 by 3000 needs pictures with more than 4500000 pixels in sum; where pictures
  // overlap, the shared area counts for each.
  if (sum <= static_cast<i64>(image.x_size()) * image.y_size() * 3 / 4) return false;
  auto* whole = new POLY_REGN;
  whole->type = GRAPHIC_REGN;
  vect_set_size(*whole, image.x_size(), image.y_size());
  for (POLY_REGN* region : REGION_LIST(job.others)) {
    if (!is_picture(*region) || !region->parent) continue;
    poly_add_children(*whole, region->children);
    end_region(job, *region);
  }
  job.others.push_back(whole);
  tree.append_at_end(whole);
  return true;
}

}  // namespace

void consolidate_page_graphics(POLYGON_JOB& job, const PIXELS& image, POLY_LIST& tree) {
  const bool any_gathered = gather_clusters(job);
  // make_page_graphic stands first in the condition, so it runs whether or not anything was
  // gathered.
  if (make_page_graphic(job, image, tree) || any_gathered) merge_overlapping_graphics(job);
}

// --- Rules beside graphics ---

bool area_is_free(const POLYGON_JOB& job, const POLY_REGN& graphic, const I2BOX& box) {
  const auto reaches_in = [&](const POLY_REGN* other) {
    return other != &graphic && other->box.overlaps(box) && !lies_below(*other, graphic) &&
           vect_area_in_box(*other, box) != 0;
  };
  // For a text every other region is in the way; for a graphic only tables and boxes are, besides
  // the texts.
  const auto is_firm = [&graphic](const POLY_REGN* other) {
    return graphic.type == TEXT_REGN || other->type == TABLE_REGN || other->type == BOX_REGN;
  };
  return std::ranges::none_of(job.texts, reaches_in) &&
         std::ranges::none_of(job.others, [&](const POLY_REGN* other) { return is_firm(other) && reaches_in(other); });
}

// The box has to touch the graphic, since only the first outline of the union is kept.
void grow_polygon_by_box(POLY_REGN& graphic, const I2BOX& box) {
  std::vector<I2BOX> boxes = vect_to_slab_boxes(graphic);
  boxes.push_back(box);
  const POLY_LIST outlines = rect_union_outlines(boxes);
  if (outlines.empty()) return;
  set_region_outline(graphic, *as_polygon(outlines.front()));
  region_outline_rectify(graphic);
}

namespace {

// Along one side of the rule: what joins it with the graphic, and where the graphic must be for that.
struct RULE_SIDE {
  I2BOX bridge, strip;
};
// For a level rule from (100,200) to (500,204) and a shift of +20 in y, the bridge is (100,200) to
// (500,224) and the strip (120,220) to (480,224). A square rule counts as upright.
std::vector<RULE_SIDE> sides_of(const I2BOX& rule) {
  constexpr i32 REACH = 20, SHORTER = 20;  // pixels
  const auto shifted = [&rule](i32 dx, i32 dy) {
    I2BOX strip = rule;
    strip.shift(dx, dy);
    strip.outset(dy ? -SHORTER : 0, dx ? -SHORTER : 0);
    return RULE_SIDE{I2BOX(rule.x0 + std::min(dx, 0), rule.y0 + std::min(dy, 0), rule.x1 + std::max(dx, 0),
                           rule.y1 + std::max(dy, 0)),
                     strip};
  };
  if (rule.height() >= rule.width()) return {shifted(REACH, 0), shifted(-REACH, 0)};
  return {shifted(0, REACH), shifted(0, -REACH)};
}

bool take_rule(POLYGON_JOB& job, POLY_REGN& graphic, const I2BOX& rule) {
  // A rule that starts inside the graphic is taken without changing the outline, unless a text
  // below the graphic holds that corner.
  if (vect_point_inside(graphic, rule.top_left()) != 0)
    return std::ranges::none_of(job.texts, [&](const POLY_REGN* text) {
      return lies_below(*text, graphic) && vect_point_inside(*text, rule.top_left()) != 0;
    });
  for (const auto& [bridge, strip] : sides_of(rule)) {
    if (!area_is_free(job, graphic, bridge) || vect_point_inside(graphic, strip.top_left()) == 0) continue;
    grow_polygon_by_box(graphic, bridge);
    fill_polygon_notches(job, graphic);
    return true;
  }
  return false;
}

}  // namespace

void absorb_edge_rules(POLYGON_JOB& job, POLY_REGN& graphic, POLY_REGN& region) {
  // The rules come from the nearest region, at or above `region`, that has some; without one
  // nothing happens.
  POLY_BASE* node = &region;
  while (node && !(as_region(node) && !as_region(node)->rule_parts.empty())) node = node->parent;
  if (!node) return;
  DLIST<ZONE_PART>& rules = as_region(node)->rule_parts;
  // A taken rule may have widened the graphic so far that one refused before now reaches it, hence
  // another pass. Each pass but the last deletes a rule, so the passes come to an end.
  for (bool any_taken = true; any_taken;) {
    any_taken = false;
    for (DLIST_ITERATOR rule(rules); *rule;) {
      if (take_rule(job, graphic, rule->box)) {
        delete rule.remove();
        any_taken = true;
      } else {
        ++rule;
      }
    }
  }
}

}  // namespace zenk
