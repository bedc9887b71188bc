/*
 * Joins the pieces of figures in the region tree, and sorts out which rules belong to them. The
 * work goes level by level: a LEVEL holds the nodes of one list with an index of their places, and
 * the rules of the nearest region above. join_graphics() first joins neighbours, then lets
 * drawings take rules, and last makes frames of boxes from the rules that are left. The other
 * functions unite drawings that overlap, dissolve drawings within drawings, and turn low, wide
 * strips of marks into rules.
 */
#include "Engine/pparse/pdf/join_graphics.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "Core/ocrclass/regions/rectangle_union.h"
#include "Engine/pcon/rectangles/polygon_rectangles.h"

namespace zenk {
namespace {

// Measured against each of the two drawings, so a small one that lies mostly on a large one is
// enough.
constexpr f64 OVERLAP_SHARE = 0.3;

bool is_fixed(const POLY_REGN& region) { return region.block_state == STATE_YES; }

// Whether a region may become a piece of a figure.
bool is_joinable(const POLY_REGN& region) {
  if (is_graphic(region)) return !is_fixed(region);
  if (region.type != BOX_REGN) return false;
  return std::none_of(region.children.begin(), region.children.end(), [&region](const POLY_BASE* child) {
    const POLY_REGN* inner = as_region(child);
    return inner && (inner->type == TEXT_REGN || inner->type == TABLE_REGN || (is_fixed(region) && is_graphic(*inner)));
  });
}

I2BOX grown(I2BOX box, i32 by) {
  box.outset(by);
  return box;
}

// The nodes of one list, by their places, while some of them join.
class LEVEL {
 public:
  LEVEL(POLY_LIST& tree, POLY_BASE* parent) : tree_(tree), above_(nullptr) {
    for (POLY_BASE* node : parent ? parent->children : tree) nodes_.push_back(node);
    // The nearest region at or above the parent. On the tree's own list there is none, and then
    // rules are neither taken nor used as frames.
    for (POLY_BASE* node = parent; node && !above_; node = node->parent) above_ = as_region(node);
    places_.assign(static_cast<i32>(nodes_.size()), [this](i32 i) { return nodes_[at(i)]->box; });
    if (!above_) return;
    for (ZONE_PART* rule : above_->rule_parts) rules_.push_back(rule);
    // A rule without thickness has a place all the same.
    rule_places_.assign(static_cast<i32>(rules_.size()), [this](i32 i) { return grown(rules_[at(i)]->box, 1); });
  }

  void join_neighbours() {
    for (i32 i = 0; i < count(); ++i) {
      POLY_REGN* region = region_at(i);
      if (!region || !is_joinable(*region)) continue;
      const I2BOX before = region->box;
      const I2BOX all = grow(before);
      if (all == before) continue;
      // Boxes alone make no figure: at least one drawing must lie in the grown area. The region
      // itself counts if it is one.
      bool has_graphic = false;
      places_.for_each(all, [&](i32 j) {
        const POLY_REGN* other = region_at(j);
        has_graphic |= other && is_graphic(*other) && all.contains(other->box);
      });
      if (!has_graphic) continue;
      const bool was_box = region->type == BOX_REGN;
      absorb(i, all);
      // absorb() has turned the box into a drawing, so a new box of the old size is put into it to
      // keep its outline.
      if (was_box) poly_add_child(*region, region_of_box(before, BOX_REGN).release());
    }
  }

  void take_rules() {
    if (!above_) return;
    for (i32 i = 0; i < count(); ++i) {
      POLY_REGN* region = region_at(i);
      if (!region || !is_graphic(*region) || is_fixed(*region)) continue;
      // The area is taken anew each time, as the drawing may have grown by the last rule. Since
      // `last` only rises, each rule is tried at most once for a drawing, and the loop ends.
      for (i32 last = -1;;) {
        const i32 next = rule_behind(last, grown(region->box, RULE_MARGIN));
        if (next < 0) break;
        last = next;
        take_rule(i, next);
      }
    }
  }

  void frame_boxes() {
    if (!above_) return;
    for (i32 i = 0; i < count(); ++i)
      if (POLY_REGN* box = region_at(i); box && box->type == BOX_REGN && box->zone_value_a == 0) frame_box(i, *box);
  }

  // The first one behind `i` that overlaps its region by more than a third; -1 without any.
  i32 overlapping(i32 i) const {
    const POLY_REGN& region = *region_at(i);
    i32 partner = -1;
    // Keeps the lowest number, whatever order the search has. Only later nodes are looked at, so a
    // pair is not met from both sides.
    places_.for_each(region.box, [&](i32 j) {
      const POLY_REGN* other = region_at(j);
      if (j <= i || (partner >= 0 && j > partner) || !other || !is_graphic(*other) || is_fixed(*other)) return;
      const f64 shared = std::abs(vect_overlap(region, *other));
      if (shared > OVERLAP_SHARE * std::abs(region.area) || shared > OVERLAP_SHARE * std::abs(other->area)) partner = j;
    });
    return partner;
  }
  void join_overlapping() {
    for (i32 i = 0; i < count(); ++i) {
      const POLY_REGN* region = region_at(i);
      if (!region || !is_graphic(*region) || is_fixed(*region)) continue;
      // Asked again after each union, because the larger shape may now overlap others.
      for (i32 j; (j = overlapping(i)) >= 0;) unite(i, j);
    }
  }

 private:
  static constexpr i32 NEAR = 10, RULE_MARGIN = 21;

  static std::size_t at(i32 i) { return static_cast<std::size_t>(i); }
  i32 count() const { return static_cast<i32>(nodes_.size()); }
  POLY_REGN* region_at(i32 i) const { return as_region(nodes_[at(i)]); }

  std::vector<i32> regions_near(const I2BOX& area) const {
    std::vector<i32> found;
    places_.for_each(area, [&](i32 i) {
      if (region_at(i)) found.push_back(i);
    });
    std::ranges::sort(found);
    return found;
  }
  // Whether nothing else lies in the box.
  bool is_acceptable(const I2BOX& box) const {
    bool all = true;
    places_.for_each(box, [&](i32 i) {
      const POLY_REGN* region = region_at(i);
      // Nodes that are no regions do not matter, nor do regions whose polygon has no area in the
      // box. The returned false must end the search, or the next node would overwrite the answer.
      all = !region || is_joinable(*region) || vect_area_in_box(*region, box) == 0;
      return all;
    });
    return all;
  }
  // The box with all that joins it.
  I2BOX grow(I2BOX box) const {
    while (true) {
      bool has_grown = false;
      for (const i32 i : regions_near(grown(box, NEAR))) {
        const POLY_REGN& region = *region_at(i);
        if (!is_joinable(region)) {
          // A region that cannot join and already overlaps the box stops the growth at once; one
          // that is merely near is passed over.
          if (region.box.overlaps(box)) return box;
          continue;
        }
        I2BOX both = box;
        both |= region.box;
        if (both == box || !is_acceptable(both)) continue;
        box = both;
        has_grown = true;
        break;
      }
      if (!has_grown) return box;
    }
  }
  // Only nodes that lie wholly in `all` are taken. Drawings are dissolved, while boxes and other
  // nodes move in as they are. They go in the order of their numbers, so the result does not
  // depend on the search.
  void absorb(i32 i, const I2BOX& all) {
    POLY_REGN& region = *region_at(i);
    std::vector<i32> inside;
    places_.for_each(all, [&](i32 j) {
      if (j != i && all.contains(nodes_[at(j)]->box)) inside.push_back(j);
    });
    std::ranges::sort(inside);
    for (const i32 j : inside) {
      POLY_BASE& node = *nodes_[at(j)];
      if (const POLY_REGN* other = as_region(&node); other && is_graphic(*other))
        dissolve_into(node, tree_, region);
      else
        move_node(node, tree_, region);
      nodes_[at(j)] = nullptr;
      places_.set(j, {});
    }
    region.type = GRAPHIC_REGN;
    reshape_to_box(region, all);
    places_.set(i, all);
  }

  // --- Rules ---

  i32 rule_behind(i32 last, const I2BOX& area) const {
    i32 next = -1;
    rule_places_.for_each(area, [&](i32 i) {
      if (i > last && (next < 0 || i < next) && rules_[at(i)]) next = i;
    });
    return next;
  }
  void take_rule(i32 i, i32 which) {
    const POLY_REGN& region = *region_at(i);
    const I2BOX rule = rules_[at(which)]->box, box = region.box;
    const bool is_level = rule.width() >= rule.height();
    I2BOX both = box;
    both |= rule;
    // First case: more than a third of the rule's box lies in the drawing. Otherwise the rule must
    // stand just above it.
    if (3 * i64{std::abs(vect_area_in_box(region, rule))} > area_of(rule)) {
      if (!is_acceptable(both)) {
        // Then it grows only to where the rule sticks out.
        both = is_level ? I2BOX(box.x0, both.y0, box.x1, both.y1) : I2BOX(both.x0, box.y0, both.x1, box.y1);
        if (both == box || !is_acceptable(both)) return;
      }
    } else {
      constexpr i32 ABOVE = 10, SIDE = 20, INSIDE = 15;
      const i32 middle = (rule.y0 + rule.y1) / 2;
      const bool stands_above =
          is_level && middle > box.y0 - ABOVE && middle < box.y0 && rule.x0 > box.x0 - SIDE && rule.x1 < box.x1 + SIDE;
      if (!stands_above) return;
      // A strip one pixel high, 15 below the rule's middle, must be covered by the drawing for
      // more than 0.8 of the rule's length. With the drawing's top at 100 and the middle at 95,
      // the strip is row 110. This keeps out a rule above a corner or gap of the polygon.
      const I2BOX strip(rule.x0, middle + INSIDE, rule.x1, middle + INSIDE + 1);
      if (std::abs(vect_area_in_box(region, strip)) <= 0.8 * rules_[at(which)]->length || !is_acceptable(both)) return;
    }
    absorb(i, grow(both));
    // If the drawing grew only across the rule, the rule can still stick out at its ends. It then
    // stays a rule of the region above.
    if (!region.box.contains(rule)) return;
    above_->rule_parts.unlink(rules_[at(which)]);
    delete rules_[at(which)];
    rules_[at(which)] = nullptr;
    rule_places_.set(which, {});
  }

  // Which side of the box a rule draws.
  enum SIDE { TOP, BOTTOM, LEFT, RIGHT, SIDES };
  // A rule must run along more than half of the side and end within one pixel of it on the
  // outside. For a box 200 wide, an overlap of 100 is too little and 101 is enough. SIDES means
  // that it draws none.
  static SIDE side_of(const I2BOX& box, const ZONE_PART& rule) {
    const auto touches = [](i32 a, i32 b) { return std::abs(a - b) < 2; };
    const I2BOX& line = rule.box;
    if (line.width() >= line.height()) {
      if (2 * line.h_overlap(box) <= box.width()) return SIDES;
      return touches(line.y1, box.y0) ? TOP : touches(line.y0, box.y1) ? BOTTOM : SIDES;
    }
    if (2 * line.v_overlap(box) <= box.height()) return SIDES;
    return touches(line.x1, box.x0) ? LEFT : touches(line.x0, box.x1) ? RIGHT : SIDES;
  }
  void frame_box(i32 i, POLY_REGN& box) {
    std::array<const ZONE_PART*, SIDES> sides{};
    const I2BOX near = grown(box.box, 2);
    for (i32 rule = -1; (rule = rule_behind(rule, near)) >= 0;)
      if (const SIDE side = side_of(box.box, *rules_[at(rule)]); side != SIDES) sides[side] = rules_[at(rule)];
    const auto found = SIDES - std::ranges::count(sides, nullptr);
    // Three sides are enough to widen the box to the outer edges of its rules. Thickness and
    // colour are set only with all four, and only if these have one known colour.
    if (found <= 2) return;
    I2BOX all = box.box;
    if (sides[TOP]) all.y0 = sides[TOP]->box.y0;
    if (sides[BOTTOM]) all.y1 = sides[BOTTOM]->box.y1;
    if (sides[LEFT]) all.x0 = sides[LEFT]->box.x0;
    if (sides[RIGHT]) all.x1 = sides[RIGHT]->box.x1;
    reshape_to_box(box, all);
    places_.set(i, all);
    if (found < SIDES) return;
    const auto colour = [](const ZONE_PART* rule) {
      return rule->outlines.empty() ? POLY_NO_COLOR : poly_color(*rule->outlines.front());
    };
    const i32 first = colour(sides[TOP]);
    if (first >= POLY_NO_COLOR ||
        !std::ranges::all_of(sides, [&](const ZONE_PART* rule) { return colour(rule) == first; }))
      return;
    f32 thickness = 0;
    // The mean of the four: 2, 2, 3 and 3 give 2.5, which is rounded to 3. It is at least 1,
    // because 0 in zone_value_a means that the box has no frame yet.
    for (const ZONE_PART* rule : sides) thickness += rule->thickness / 4;
    box.zone_value_a = static_cast<u16>(std::clamp(std::lround(thickness), 1L, 255L));
    box.zone_value_b = static_cast<u16>(first);
  }

  // --- Overlapping drawings ---

  void unite(i32 i, i32 j) {
    POLY_REGN &first = *region_at(i), &second = *region_at(j);
    std::vector<I2BOX> boxes;
    for (const POLY_REGN* region : {&first, &second})
      for (const tagRECT& rect : polygon_rectangles(*region)) boxes.push_back(to_box(rect));
    // The new shape is the first outline of the union of both drawings' rectangles. The height is
    // kept aside, as it is to stay that of the first drawing.
    POLY_LIST outlines = rect_union_outlines(boxes);
    if (POLY_REGN* outline = as_region(outlines.front())) {
      const u8 height = first.height;
      vect_from_outline(first, *outline);
      first.height = height;
    }
    dissolve_into(second, tree_, first);
    nodes_[at(j)] = nullptr;
    places_.set(j, {});
    places_.set(i, first.box);
  }

  POLY_LIST& tree_;
  POLY_REGN* above_;               // whose rules lie around the nodes
  std::vector<POLY_BASE*> nodes_;  // null: joined with another
  std::vector<ZONE_PART*> rules_;  // null: taken
  BoxIndex places_, rule_places_;
};

// Calls it for the tree's own list, and for the children of all nodes that `goes_on` lets pass.
template <class GOES_ON, class STEP>
void for_each_level(POLY_LIST& tree, GOES_ON&& goes_on, STEP&& step) {
  std::vector<POLY_BASE*> open{nullptr};
  while (!open.empty()) {
    POLY_BASE* const parent = open.back();
    open.pop_back();
    LEVEL level(tree, parent);
    step(level);
    // The children are listed only after the step, which may have moved or deleted some of them.
    for (POLY_BASE* child : parent ? parent->children : tree)
      if (!child->children.empty() && goes_on(*child)) open.push_back(child);
  }
}

}  // namespace

void join_graphics(POLY_LIST& tree) {
  const auto holds_figures = [](const POLY_BASE& node) {
    const POLY_REGN* region = as_region(&node);
    return region && (region->type == BOX_REGN || region->type == CONT_REGN);
  };
  // Three passes over the whole tree, not three steps on each level. Drawings must have their
  // joined size before they look for rules, and a rule that a drawing has taken must be gone
  // before frames are sought.
  for_each_level(tree, holds_figures, [](LEVEL& level) { level.join_neighbours(); });
  for_each_level(tree, holds_figures, [](LEVEL& level) { level.take_rules(); });
  for_each_level(tree, holds_figures, [](LEVEL& level) { level.frame_boxes(); });
}

void join_overlapping_graphics(POLY_LIST& tree) {
  const auto is_other = [](const POLY_BASE& node) {
    const POLY_REGN* region = as_region(&node);
    return !region || !is_graphic(*region);
  };
  for_each_level(tree, is_other, [](LEVEL& level) { level.join_overlapping(); });
}

void join_nested_graphics(POLY_LIST& tree) {
  struct OPEN {
    POLY_BASE* node;
    POLY_REGN* enclosing;
  };
  std::vector<OPEN> open;
  for (POLY_BASE* top : tree) open.push_back({top, nullptr});
  while (!open.empty()) {
    const auto [node, enclosing] = open.back();
    open.pop_back();
    POLY_REGN* region = as_region(node);
    const bool is_drawing = region && is_graphic(*region);
    // A chain of nested drawings goes into the outermost one. Another kind of region between them
    // breaks the chain: a drawing in a box in a drawing stays. Nodes that are no regions pass the
    // enclosing drawing on.
    POLY_REGN* const around = is_drawing ? (enclosing ? enclosing : region) : region ? nullptr : enclosing;
    // The children are put on the stack before the node is dissolved, as its list cannot be read
    // afterwards.
    for (POLY_BASE* child : node->children) open.push_back({child, around});
    if (is_drawing && enclosing) dissolve_into(*node, tree, *enclosing);
  }
}

void make_rules_of_strips(POLY_LIST& tree) {
  constexpr i32 LOW = 30, WIDE = 150;
  constexpr std::size_t LEAST_MARKS = 5;
  std::vector<POLY_REGN*> strips;
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&strips](POLY_BASE& node) {
      POLY_REGN* region = as_region(&node);
      if (region && is_graphic(*region) && region->box.height() < LOW && region->box.width() > WIDE &&
          region_above(node))
        strips.push_back(region);
    });
  // Backwards, so that a strip within another is dissolved while the outer one still stands.
  for (std::size_t i = strips.size(); i-- > 0;) {
    POLY_REGN& strip = *strips[i];
    auto rule = std::make_unique<ZONE_PART>();
    i64 widths = 0, heights = 0;
    for (POLY_BASE* child : strip.children)
      if (POLY_STEP* mark = as_outline(child)) {
        rule->outlines.push_back(mark);
        widths += mark->box.width(), heights += mark->box.height();
      }
    // With fewer marks the strip stays a drawing, and nothing in the tree has changed yet.
    if (rule->outlines.size() < LEAST_MARKS) continue;
    // The flag keeps unite_outlines() from merging the marks into a drawing.
    for (POLY_STEP* mark : rule->outlines) poly_set_flag(*mark, POLY_PART_OF_LINE);
    const I2BOX& box = strip.box;
    const f32 marks = static_cast<f32>(rule->outlines.size()), middle = static_cast<f32>(box.y0 + box.y1) / 2;
    rule->box = box;
    rule->p1 = {static_cast<f32>(box.x0), middle}, rule->p2 = {static_cast<f32>(box.x1), middle};
    rule->thickness = static_cast<f32>(heights) / marks;
    rule->length = static_cast<f32>(box.width());
    rule->kind = PART_HORIZONTAL;
    rule->piece_size = static_cast<i32>(std::lround(static_cast<f32>(widths) / marks));
    rule->piece_count = static_cast<i32>(rule->outlines.size());
    // Ten marks 12 wide and 4 high have sums of 120 and 40: thickness 4, piece size 12, and style
    // 1 as 120 > 80. Marks as wide as high get style 2.
    rule->style = widths > 2 * heights ? 1 : 2;
    POLY_REGN& above = *region_above(strip);
    above.rule_parts.append_at_end(rule.release());
    // The marks move to the region that now has the rule, so that the outlines it points to live
    // on in the tree.
    dissolve_into(strip, tree, above);
  }
}

}  // namespace zenk
