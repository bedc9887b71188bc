/*
 * Answers the questions of place that joins ask about text regions, and joins small rings to the
 * text on their left. The tests climb the parent links of the region tree and read boxes, lines
 * and rule parts without changing them. y grows down the page, so the y1 of an upper region faces
 * the y0 of a lower one. Only join_small_rings alters the list: is_ring picks the ring,
 * text_left_of its text, and merge_regions does the rest. Limits derived from dpi grow with the
 * resolution, the others are fixed pixels.
 */
#include "Engine/blocking/tidy/join_tests.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/blocking/tidy/regions/region_split.h"
#include "host/base/statistics.h"

namespace zenk {

// --- Places in the tree ---

namespace {

// Both climbs begin at the parents, so neither region counts as its own ancestor, and the first
// match is the nearest shared node. Regions of different trees give null.
const POLY_BASE* common_node(const POLY_BASE& a, const POLY_BASE& b) {
  for (const POLY_BASE* node = a.parent; node; node = node->parent)
    for (const POLY_BASE* other = b.parent; other; other = other->parent)
      if (node == other) return node;
  return nullptr;
}

// Stops before up_to, since a box around both regions does not part them. With a null up_to the
// climb goes on to the root.
bool is_closed_off(const POLY_REGN& region, const POLY_BASE* up_to) {
  for (const POLY_BASE* node = region.parent; node && node != up_to; node = node->parent) {
    const POLY_REGN* around = as_region(node);
    if (!around) continue;
    const bool is_undecided = around->text_state == STATE_UNDECIDED && around->table_state == STATE_UNDECIDED &&
                              around->block_state == STATE_UNDECIDED;
    if (around->type == BOX_REGN || (around->type == CONT_REGN && is_undecided)) return true;
  }
  return false;
}

}  // namespace

bool same_column_structure(const POLY_REGN& a, const POLY_REGN& b) {
  if (a.parent == b.parent) return true;
  const POLY_BASE* common = common_node(a, b);
  if (is_closed_off(a, common) || is_closed_off(b, common)) return false;
  return region_find_child_of_type(a, CELL_REGN) == region_find_child_of_type(b, CELL_REGN);
}

bool no_rule_between(const POLY_REGN& upper, const POLY_REGN& lower) {
  constexpr i32 LEAST_COMMON = 31, MARGIN = 20, DEPTH = 10, LONG_RULE = 300;
  // Only the nearest region around the upper text is asked for its rules. Without one there is no
  // rule to find.
  const POLY_BASE* node = upper.parent;
  while (node && !as_region(node)) node = node->parent;
  if (!node) return true;
  const I2BOX& box = upper.box;
  return std::ranges::none_of(as_region(node)->rule_parts, [&](const ZONE_PART* part) {
    const I2BOX& rule = part->box;
    const i32 common = rule.h_overlap(box);
    bool is_long = false;
    // An underline has to go far beyond its text to count: below a text 400 wide it needs 380
    // pixels in common and a width above 700.
    if (part->kind == PART_UNDERLINE)
      is_long = common >= box.width() - MARGIN && rule.width() > box.width() + LONG_RULE;
    else if (zone_part_is_odd_kind(part->kind))
      is_long = common >= LEAST_COMMON && (rule.x0 < box.x0 - MARGIN || rule.x1 > box.x1 + MARGIN);
    // The rule may reach a little into either text: with the upper one ending at 200 and the lower
    // one beginning at 240, it must lie between 190 and 250.
    return is_long && rule.y0 > box.y1 - DEPTH && rule.y1 < lower.box.y0 + DEPTH;
  });
}

// --- Neighbours ---

bool no_column_beside(const REGION_LIST& texts, const POLY_REGN& a, const POLY_REGN& b) {
  constexpr int MANY_LINES = 4;
  const auto stands_beside = [](const POLY_REGN& column, const POLY_REGN& text, const POLY_REGN& other) {
    if (text.lines.size() <= MANY_LINES || column.box.h_overlap(other.box) <= 0 || column.box.v_overlap(text.box) <= 0)
      return false;
    // Boxes of columns that lie askew reach a little into each other.
    const i32 gap = -column.box.h_overlap(text.box), height = text.lines.front()->box.height();
    return gap > -height && gap < 2 * height;
  };
  return std::ranges::none_of(texts, [&](const POLY_REGN* column) {
    return column != &a && column != &b && column->lines.size() > MANY_LINES &&
           (stands_beside(*column, a, b) || stands_beside(*column, b, a));
  });
}

i32 line_mean_run_gap(const BK_LINE& line, i32 dpi) {
  constexpr f64 SMALL = 0.2;  // of the line's height, also the widest gap within a run
  const f64 height = line.bottom - line.top;
  // The count starts at one, so a line without any counted gap gives 0 and not a division by zero.
  // Two gaps of 30 give 60 / 3 = 20.
  i32 sum = 0, count = 1;
  I2BOX run;
  for (const CLUMP* clump : line.clumps) {
    const I2BOX& box = clump->box;
    if (box.width() < SMALL * height && box.height() < SMALL * height) continue;
    // Relies on clumps that come from left to right. A wide gap ends the run, but is summed only
    // behind a run larger than 5 by 10 pixels at 300 dpi.
    if (const i32 gap = box.x0 - run.x1; !run.is_empty() && gap >= SMALL * height) {
      if (run.width() > dpi / 60 && run.height() > dpi / 30) sum += gap, ++count;
      run = {};
    }
    run |= box;
  }
  return sum / count;
}

POLY_REGN* wide_region_right_of(const POLY_REGN& region, const REGION_LIST& texts) {
  constexpr i32 WIDE = 5;             // regions
  constexpr f64 LEAST_COMMON = 0.85;  // of the region's height
  const I2BOX& box = region.box;
  POLY_REGN* found = nullptr;
  i32 least = 32767;
  for (POLY_REGN* text : texts) {
    if (text == &region || region_test_flags(*text, LABEL_COLUMN)) continue;
    const I2BOX& other = text->box;
    // The region stands inside this text, in its left half. The least distance stays as it was, so
    // a later text on the right can still replace this one.
    if (other.contains(box) && 2 * box.x0 < other.x0 + other.x1) {
      found = text;
      continue;
    }
    const i32 distance = other.x0 - box.x1;
    if (other.width() > WIDE * box.width() && other.x0 > box.x0 - box.width() && other.x1 > box.x1 &&
        other.v_overlap(box) > LEAST_COMMON * box.height() && distance < least)
      found = text, least = distance;
  }
  return found;
}

// --- Rings ---

namespace {

bool is_ring(const POLY_REGN& region, i32 dpi) {
  constexpr f64 ROUND = 1.3;
  const I2BOX& box = region.box;
  // At 300 dpi neither side may be longer than 20 pixels.
  if (box.width() > dpi / 15 || box.height() > dpi / 15 || !approximately_equal_int(box.width(), box.height(), ROUND) ||
      region.lines.size() != 1)
    return false;
  const auto& clumps = blocking_of(*region.lines.front()).clumps;
  if (clumps.size() != 1 || clumps.front()->outlines.size() != 1) return false;
  const POLY_STEP& outline = *clumps.front()->outlines.front();
  // The single child is the hole. In an outline 18 wide it must be at least 6 wide.
  if (outline.children.size() != 1) return false;
  const I2BOX& hole = outline.children.front()->box;
  return 3 * hole.width() >= outline.box.width() && 3 * hole.height() >= outline.box.height();
}

POLY_REGN* text_left_of(const POLY_REGN& ring, const REGION_LIST& texts, i32 reach) {
  const auto ends_at_ring = [&ring, reach](const I2BOX& box) {
    const i32 gap = ring.box.x0 - box.x1;
    return box.y0 <= ring.box.y0 && box.y1 >= ring.box.y1 && gap >= 0 && gap <= reach;
  };
  // The box of the whole text is not enough: one of its lines must also enclose the ring's height
  // and end within reach, or a ring beside a short line would pass.
  for (POLY_REGN* text : texts)
    if (text != &ring && text->text_state != STATE_YES && ends_at_ring(text->box) &&
        std::ranges::any_of(text->lines, [&](const LINE_REC* line) { return ends_at_ring(line->box); }))
      return text;
  return nullptr;
}

}  // namespace

i32 join_small_rings(REGION_LIST& texts, i32 dpi) {
  i32 joins = 0;
  // Walks a copy, because merge_regions is handed the list itself to change.
  for (POLY_REGN* region : REGION_LIST(texts)) {
    if (region->text_state == STATE_YES || !region->parent || !is_ring(*region, dpi)) continue;
    if (POLY_REGN* text = text_left_of(*region, texts, dpi / 8)) {
      merge_regions(*text, *region, texts, false);
      ++joins;
    }
  }
  return joins;
}

// Negative when a lies further right: 200 against 50 gives -150, which puts a first.
i32 compare_region_left_desc(const POLY_REGN& a, const POLY_REGN& b) { return b.box.x0 - a.box.x0; }

}  // namespace zenk
