/*
 * Copies, moves, turns, sorts and describes line segments. `box`, `p1`, `p2` and `kind` have to
 * change together, with `p1` staying the left or upper end: the sorted inserts order by it, and
 * the page test takes `p1` and `p2` as the low and high corners.
 */
#include "Core/ocrclass/records/zone_part.h"

#include <cmath>
#include <cstdio>
#include <utility>

#include "Core/ocrclass/records/engine_state.h"

namespace zenk {

namespace {

constexpr f32 CELL = 8;  // pixels

// Before the first record whose key is not smaller.
template <class KEY>
void insert_sorted(ZONE_PART* part, DLIST<ZONE_PART>& list, KEY key) {
  DLIST_ITERATOR<ZONE_PART> at(list);
  while (*at && key(**at) < key(*part)) ++at;
  at.insert_before(part);
}

I2COORD rounded(F4COORD p) {
  return {clamp_i16(static_cast<i32>(std::lround(p.x))), clamp_i16(static_cast<i32>(std::lround(p.y)))};
}

// Cell 12 with an offset of 5 lies at pixel 12 * 8 + 5 = 101.
F4COORD in_pixels(F4COORD cells, I2COORD offset) { return {cells.x * CELL + offset.x, cells.y * CELL + offset.y}; }

}  // namespace

void zone_part_forget_outlines(ZONE_PART& part) {
  if (part.outlines.empty()) return;
  // Read before the outlines are dropped. A part without outlines returns earlier, so a second
  // call keeps the colour saved by the first.
  part.colour = poly_color(*part.outlines.front());
  part.outlines.clear();
}

ZONE_PART* zone_part_from(const ZONE_PART& part) {
  auto* copy = new ZONE_PART(part);
  copy->outlines.clear();
  return copy;
}

void zone_part_shift(ZONE_PART& part, F4COORD offset) {
  part.p1 = part.p1 + offset;
  part.p2 = part.p2 + offset;
  // The ends move by the exact offset but the box by whole pixels: 2.6 shifts the ends by 2.6 and
  // the box by 3.
  const I2COORD by = rounded(offset);
  if (!part.box.is_empty()) part.box.shift(by.x, by.y);
}

// A turn swaps the ends of vertical lines (right) or of horizontal ones (left), so that p1 stays the left or upper one.
void zone_part_rotate_right(ZONE_PART& part, I2COORD extent) {
  part.box = part.box.rotate_right(extent);
  part.p1 = part.p1.rotate_right(extent);
  part.p2 = part.p2.rotate_right(extent);
  // Depends on the kind before the turn, so it must precede the change of `kind`. A vertical 6 has
  // its upper end turned to the right, is swapped, and becomes a horizontal 5.
  if (!zone_part_is_odd_kind(part.kind)) std::swap(part.p1, part.p2);
  part.kind = zone_part_pair_kind(part.kind);
}

void zone_part_rotate_left(ZONE_PART& part, I2COORD extent) {
  part.box = part.box.rotate_left(extent);
  part.p1 = part.p1.rotate_left(extent);
  part.p2 = part.p2.rotate_left(extent);
  if (zone_part_is_odd_kind(part.kind)) std::swap(part.p1, part.p2);
  part.kind = zone_part_pair_kind(part.kind);
}

void zone_part_insert_by_x(ZONE_PART* part, DLIST<ZONE_PART>& list) {
  insert_sorted(part, list, [](const ZONE_PART& p) { return std::pair(p.p1.x, p.p1.y); });
}

void zone_part_insert_by_y(ZONE_PART* part, DLIST<ZONE_PART>& list) {
  insert_sorted(part, list, [](const ZONE_PART& p) { return std::pair(p.p1.y, p.p1.x); });
}

bool zone_part_overlaps_page(const ZONE_PART& part, I2COORD offset) {
  const I2BOX& page = engine_state().page_box;
  // An empty page box sets no limit.
  if (page.is_empty()) return true;
  const F4COORD p = in_pixels(part.p1, offset), q = in_pixels(part.p2, offset);
  // Strict comparisons: a part that ends exactly on the page's edge is outside, while a segment
  // without height still counts when it lies within.
  return p.x < page.x1 && q.x > page.x0 && p.y < page.y1 && q.y > page.y0;
}

std::string zone_part_describe(const ZONE_PART& part, I2COORD offset) {
  const F4COORD p = in_pixels(part.p1, offset), q = in_pixels(part.p2, offset);
  char text[256];
  // Ends and thickness are converted to pixels; the lengths and sizes are printed as stored.
  std::snprintf(text, sizeof text, "Line (%g,%g->%g,%g/%g) dse=%d%d%d, l=%g/%g, min=%g, d=%g, h=%d", p.x, p.y, q.x, q.y,
                part.thickness * CELL, part.level, part.start_done, part.end_done, part.length, part.first_length,
                part.min_size, part.size_diff, part.ink);
  return text;
}

}  // namespace zenk
