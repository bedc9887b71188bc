/*
 * Parts the ink of known rules from an outline: the outline is drawn into a bitmap of its box, the
 * rules' pixels are toggled out of it into a second bitmap of the same size, and both are traced
 * back into outlines. Tests on size and filling come before bitmaps are allocated. The rules are
 * taken one after the other from the same pair of bitmaps, so a later rule sees only the ink that
 * earlier ones left, and no pixel moves twice.
 */
#include "Engine/pparse/rule_erasing.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/image_outlines.h"
#include "Core/ocrclass/outline_drawing.h"
#include "Core/ocrclass/region.h"
#include "Engine/pparse/rule_lines.h"

namespace zenk {

namespace {

// A bitmap with places along a rule and across it.
class RULE_PIXELS {
 public:
  RULE_PIXELS(PIXELS& bitmap, bool row) : bitmap_(bitmap), row_(row) {}

  i32 length() const { return row_ ? bitmap_.x_size() : bitmap_.y_size(); }
  i32 width() const { return row_ ? bitmap_.y_size() : bitmap_.x_size(); }
  // Only `across` is checked here; the caller must keep `along` within length().
  bool has(i32 along, i32 across) const {
    return across >= 0 && across < width() && (byte(along, across) & mask(along, across)) != 0;
  }
  void toggle(i32 along, i32 across) { byte(along, across) ^= mask(along, across); }

 private:
  u8& byte(i32 along, i32 across) const {
    return row_ ? *bitmap_.image_data(along, across) : *bitmap_.image_data(across, along);
  }
  u8 mask(i32 along, i32 across) const { return static_cast<u8>(0x80 >> (row_ ? along : across) % 8); }

  PIXELS& bitmap_;
  const bool row_;
};

// The ink on a rule at one place along it.
struct SLICE {
  i32 first = 0, behind = 0;          // pixels across; empty without ink
  bool above = false, below = false;  // it goes on beyond the rule
};

// Moves the rule's pixels from one bitmap to the other. The longest stretch where there is nothing but the rule.
i32 move_rule(PIXELS& from, PIXELS& to, const ZONE_PART& rule, I2COORD origin, i32 least) {
  constexpr i32 HEAVY = 33, DOT = 75;  // parts of an inch; what sticks to a heavy rule is halftone
  const bool row = line_family(rule) == LINE_FAMILY::HORIZONTAL;
  RULE_PIXELS ink(from, row), out(to, row);
  const F4COORD way = rule.p2 - rule.p1;
  // Pixels by which the rule drifts aside at each place along it; 0 when p2 does not lie beyond
  // p1.
  const f32 length = row ? way.x : way.y, slope = length > 0 ? (row ? way.y : way.x) / length : 0;
  const f32 start = row ? rule.p1.x - origin.x : rule.p1.y - origin.y;
  const f32 place = row ? rule.p1.y - origin.y : rule.p1.x - origin.x;
  const f32 half = rule.thickness / 2, inch = static_cast<f32>(from.x_resolution());
  const bool is_heavy = rule.thickness >= inch / HEAVY;
  // How far ink may stick out and still be the rule's own edge: at 300 pixels per inch 1 for a
  // rule 3 thick, but 4 for one 12 thick, which is heavy.
  const f32 rough = std::max({1.0f, rule.thickness / 4, is_heavy ? inch / DOT : 0});
  const i32 first = std::max(static_cast<i32>(start), 0),
            last = std::min(static_cast<i32>(start + length) + 1, ink.length());

  std::vector<SLICE> slices(static_cast<std::size_t>(std::max(last - first, 0)));
  i32 longest = 0, bare = 0, all_bare = 0;
  for (i32 along = first; along < last; ++along) {
    const f32 middle = place + slope * (static_cast<f32>(along) - start);
    const f32 upper = middle - half - rough, lower = middle + half + rough;
    SLICE& slice = slices[static_cast<std::size_t>(along - first)];
    i32 at = static_cast<i32>(middle);
    for (const i32 near : {at, at - 1, at + 1})
      if (ink.has(along, near)) {
        at = near;
        break;
      }
    if (!ink.has(along, at)) {
      bare = 0;
      continue;
    }
    // Growth stops one pixel past the limit, which tells a rough edge from a stroke. With the
    // middle at 10 and a thickness of 4 the limits are 7 and 13: ink on 7 to 12 is bare, ink that
    // reaches 6 or 13 goes on beyond the rule.
    slice.first = at, slice.behind = at + 1;
    while (static_cast<f32>(slice.first) >= upper && ink.has(along, slice.first - 1)) --slice.first;
    while (static_cast<f32>(slice.behind) <= lower && ink.has(along, slice.behind)) ++slice.behind;
    slice.above = static_cast<f32>(slice.first) < upper;
    slice.below = static_cast<f32>(slice.behind) > lower;
    all_bare += !slice.above && !slice.below;
    bare = slice.above || slice.below ? 0 : bare + 1;
    longest = std::max(longest, bare);
  }
  // What sticks to a heavy rule breaks up its bare stretches, so their sum counts when it exceeds
  // a third: 120 of 300 places will do, 100 will not.
  if (is_heavy && 3 * all_bare > last - first) longest = std::max(longest, all_bare);
  // Nothing has been toggled yet, so a refused rule leaves both bitmaps as they were.
  if (longest < least) return longest;

  for (std::size_t i = 0, end = 0; i < slices.size(); i = end) {
    // Strokes that come from above and go on below may cross aslant.
    bool above = false, below = false;
    for (end = i; end < slices.size() && (slices[end].above || slices[end].below); ++end)
      above |= slices[end].above, below |= slices[end].below;
    if (above && below) continue;
    // A bare place makes a run of its own; without this `i` would not advance.
    end = std::max(end, i + 1);
    for (std::size_t k = i; k < end; ++k) {
      const i32 along = first + static_cast<i32>(k);
      const f32 middle = place + slope * (static_cast<f32>(along) - start);
      // Where a stroke joins from one side, the cut follows the rule's computed edge and the
      // stroke keeps what lies beyond; on the free side the rule's ink goes up to its real edge.
      const i32 upper = above ? static_cast<i32>(middle - half + 0.5f) : slices[k].first;
      const i32 lower = below ? static_cast<i32>(middle + half + 0.5f) : slices[k].behind;
      for (i32 across = std::max(upper, slices[k].first); across < std::min(lower, slices[k].behind); ++across)
        ink.toggle(along, across), out.toggle(along, across);
    }
  }
  return longest;
}

// The bitmap starts at the corner of the source's box, so the traced outlines are shifted back to
// the page and take over the source's colour and parent.
void trace(const PIXELS& bitmap, const POLY_STEP& source, POLY_LIST& out) {
  POLY_LIST tree;
  POLY_REGN& root = region_from_box(bitmap.x_size(), bitmap.y_size(), tree);
  load_outlines_into_tree(bitmap, tree, false);
  for (POLY_BASE* node : root.children) {
    poly_shift(*node, source.box.top_left());
    poly_set_color(*node, poly_color(source));
    node->parent = source.parent;
  }
  out.append_list(root.children);
}

}  // namespace

bool erase_rules(const PIXELS& page, const POLY_STEP& outline, std::span<const ZONE_PART* const> rules,
                 POLY_LIST& pieces, POLY_LIST& rest) {
  constexpr i32 LOWEST = 2, LEAST = 12;  // parts of an inch; the latter is longer than a stroke of small letters
  const I2BOX& box = outline.box;
  const i32 r = page.x_resolution();
  const bool may_hold_one = std::ranges::any_of(rules, [&](const ZONE_PART* rule) {
    return (line_family(*rule) == LINE_FAMILY::HORIZONTAL ? box.width() : box.height()) >= r / LEAST;
  });
  if (!may_hold_one || std::min(box.width(), box.height()) > r / LOWEST || poly_test_flag(outline, POLY_INVERSE))
    return false;
  // The edge of a dark panel may look like a rule below its light letters.
  const i32 filled = std::abs(poly_area_with_children(outline));
  f32 thickest = 0;
  for (const ZONE_PART* rule : rules) thickest = std::max(thickest, rule->thickness);
  // A box of 400 by 40 with an area of 9000 is more than half full and, with rules 6 thick, far
  // higher than a rule: a panel. A solid bar 8 high passes.
  if (2 * filled > box.width() * box.height() && static_cast<f32>(std::min(box.width(), box.height())) > 2 * thickest)
    return false;
  PIXELS ink, lines;
  if (!ink.allocate(box.width(), box.height(), 1, r, page.y_resolution()) ||
      !lines.allocate(box.width(), box.height(), 1, r, page.y_resolution()))
    return false;
  outline_xor_into_pixels(outline, box.top_left(), ink);
  pixels_parity_fill(ink);
  bool any = false;
  // `|=` does not stop at the first success, so each rule gets its turn.
  for (const ZONE_PART* rule : rules) any |= move_rule(ink, lines, *rule, box.top_left(), r / LEAST) >= r / LEAST;
  if (!any) return false;
  trace(lines, outline, pieces);
  trace(ink, outline, rest);
  return true;
}

}  // namespace zenk
