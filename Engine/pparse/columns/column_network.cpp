#include "Engine/pparse/columns/column_network.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "Core/ocrclass/records/engine_state.h"
#include "host/base/statistics.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

constexpr i32 STRONG = 6;  // a vertical cut that may end anywhere
constexpr f32 FEW_LINES = 6;
constexpr i32 MOST_PASSES = 60;
constexpr f32 SAME_PLACE = 0.5;
constexpr u8 SEARCH_LEVEL = 2;  // of cuts sought beside an end

using CutPtr = std::unique_ptr<ZONE_PART>;

template <Axis AXIS>
constexpr auto find_axis_cuts = AXIS == Axis::X ? find_horizontal_cuts : find_vertical_cuts;
template <Axis AXIS>
constexpr auto measure_axis_cut = AXIS == Axis::X ? measure_horizontal_cut : measure_vertical_cut;
template <Axis AXIS>
constexpr auto cut_strength = AXIS == Axis::X ? horizontal_cut_strength : vertical_cut_strength;

enum End { START, END };

template <Axis AXIS>
f32 cut_at(const ZONE_PART& cut, End end) {
  return end == START ? cut_start(cut, AXIS) : cut_end(cut, AXIS);
}
template <Axis AXIS>
void move_end(ZONE_PART& cut, End end, f32 to) {
  coordinate(end == START ? cut.p1 : cut.p2, AXIS) = to;
  cut.length = cut_end(cut, AXIS) - cut_start(cut, AXIS);
}
// How far a crossing cut lies inside of an end.
template <Axis AXIS>
f32 distance_inside(const ZONE_PART& cut, End end, const ZONE_PART& crossing) {
  const f32 distance = cut_place(crossing, across(AXIS)) - cut_at<AXIS>(cut, end);
  return end == START ? distance : -distance;
}

// Touching counts.
template <Axis AXIS>
bool cuts_cross(const ZONE_PART& cut, const ZONE_PART& crossing) {
  const f32 x = cut_place(crossing, across(AXIS)), y = cut_place(cut, AXIS);
  return cut_start(cut, AXIS) <= x && x <= cut_end(cut, AXIS) && cut_start(crossing, across(AXIS)) <= y &&
         y <= cut_end(crossing, across(AXIS));
}
template <Axis AXIS>
bool touches_edge(const I2BOX& box, const ZONE_PART& cut, End end) {
  return end == START ? cut_start(cut, AXIS) - 1 <= box_lo(box, AXIS) : cut_end(cut, AXIS) + 1 >= box_hi(box, AXIS);
}
// Whether the next cut of the list goes on where this one ends.
template <Axis AXIS>
bool is_continued(const DLIST<ZONE_PART>& cuts, const ZONE_PART& cut, End end) {
  const ZONE_PART* next = end == START ? cuts.get_prev(&cut) : cuts.get_next(&cut);
  return next && cut_place(*next, AXIS) == cut_place(cut, AXIS) &&
         cut_at<AXIS>(*next, end == START ? END : START) == cut_at<AXIS>(cut, end);
}
// How long the cut is together with those that continue it.
template <Axis AXIS>
f32 length_in_all(const DLIST<ZONE_PART>& cuts, const ZONE_PART& cut) {
  f32 length = cut.length;
  for (const ZONE_PART* c = &cut; is_continued<AXIS>(cuts, *c, START);) c = cuts.get_prev(c), length += c->length;
  for (const ZONE_PART* c = &cut; is_continued<AXIS>(cuts, *c, END);) c = cuts.get_next(c), length += c->length;
  return length;
}

// The crossing cut that is next to an end. One at the other end is none: nothing of the cut would be left.
template <Axis AXIS>
const ZONE_PART* crossing_at(const ZONE_PART& cut, End end, const DLIST<ZONE_PART>& crossing) {
  const f32 other_end = cut_at<AXIS>(cut, end == START ? END : START);
  const auto crosses = [&](const ZONE_PART& c) {
    return cuts_cross<AXIS>(cut, c) && cut_place(c, across(AXIS)) != other_end;
  };
  if (end == START) {
    for (const ZONE_PART* c = crossing.front(); c; c = crossing.get_next(c))
      if (crosses(*c)) return c;
  } else {
    for (const ZONE_PART* c = crossing.back(); c; c = crossing.get_prev(c))
      if (crosses(*c)) return c;
  }
  return nullptr;
}

// The cuts that were found beside an end: one, or one on each side of the cut.
struct Found {
  CutPtr first, second;
};

// Of the cuts along AXIS that meet another one's end, the nearest. Those that would hold in a whole region go first:
// the others may be gaps between lines or words. So may those far from the end that do not reach from one cut to the
// next.
template <Axis AXIS>
CutPtr nearest_cut(const CUT_AREA& area, const I2BOX& box, const I2BOX& profile, const ZONE_PART& from, End end) {
  constexpr Axis FROM = across(AXIS);
  constexpr i32 MARGIN = 2;  // cells that may be missing at its ends
  constexpr f32 FAR = 8;     // text sizes
  OWNED_DLIST<ZONE_PART> cuts;
  find_axis_cuts<AXIS>(area, {.box = box, .profile = profile, .level = SEARCH_LEVEL, .meets = cut_place(from, FROM)},
                       cuts);
  ZONE_PART* nearest = nullptr;
  std::pair<bool, f32> best;  // whether it is doubtful, and its distance
  for (ZONE_PART* cut : cuts) {
    const f32 distance = distance_inside<FROM>(from, end, *cut);
    if (distance < 0 || distance >= from.length / 2) continue;
    ZONE_PART strict = *cut;
    strict.level = 1;
    const bool spans = cut_start(*cut, AXIS) <= static_cast<f32>(box_lo(profile, AXIS) + MARGIN) &&
                       cut_end(*cut, AXIS) >= static_cast<f32>(box_hi(profile, AXIS) - MARGIN);
    const std::pair rank((!spans && distance > FAR * cut->min_size) || cut_strength<AXIS>(area, box, strict) == 0,
                         distance);
    if (!nearest || rank < best) nearest = cut, best = rank;
  }
  if (nearest) cuts.unlink(nearest);
  return CutPtr(nearest);
}

// Whether there is text on both sides of a cut, anywhere in the region. A notch, as an initial leaves in its lines, has
// none on one side, and parts nothing.
template <Axis AXIS>
bool parts_text(const CUT_AREA& area, const ZONE_PART& cut) {
  const i32 place = static_cast<i32>(cut_place(cut, AXIS));
  const i32 from = static_cast<i32>(cut_start(cut, AXIS)), to = static_cast<i32>(cut_end(cut, AXIS));
  const auto has_text = [&](i32 first, i32 end) {
    for (i32 line = first; line < end; ++line)
      if (area.lines(AXIS).count(line, from, to) > 0) return true;
    return false;
  };
  return has_text(box_lo(area.box, across(AXIS)), place) && has_text(place, box_hi(area.box, across(AXIS)));
}

// Seeks a cut across, at which a loose end could stop, on both sides as far as the region goes. The profile goes no
// farther than to the next cut that runs alongside.
template <Axis AXIS>
Found find_cut_at_end(const COLUMN_CUTS& cuts, const CUT_AREA& area, const ZONE_PART& cut, End end) {
  constexpr Axis ACROSS = across(AXIS);
  const f32 from = cut_start(cut, AXIS), to = cut_end(cut, AXIS), place = cut_place(cut, AXIS);
  const bool too_short = end == START ? static_cast<i32>(to) <= static_cast<i32>(from + cut.thickness)
                                      : static_cast<i32>(from) >= static_cast<i32>(to - 1 - cut.thickness);
  if (too_short) return {};
  const i32 middle = static_cast<i32>(from + to) / 2;
  const i32 lo = end == START ? static_cast<i32>(from - cut.thickness) : middle;
  const i32 hi = end == START ? middle : static_cast<i32>(to + cut.thickness);
  const f32 part_from = end == START ? from : static_cast<f32>(middle),
            part_to = end == START ? static_cast<f32>(middle) : to;

  const i32 top = box_lo(area.box, ACROSS), bottom = box_hi(area.box, ACROSS);
  i32 nearest_above = top, nearest_below = bottom;
  for (const ZONE_PART* other : cuts.along(AXIS)) {
    if (cut_start(*other, AXIS) >= part_to || cut_end(*other, AXIS) <= part_from) continue;
    const f32 other_place = cut_place(*other, AXIS), half = other->thickness / 2;
    if (other_place < place) nearest_above = std::max(nearest_above, static_cast<i32>(other_place - half));
    if (other_place > place) nearest_below = std::min(nearest_below, static_cast<i32>(other_place + half));
  }
  const i32 search_lo = std::max<i32>(lo, box_lo(area.box, AXIS)),
            search_hi = std::min<i32>(hi, box_hi(area.box, AXIS));
  const auto seek = [&](i32 search_top, i32 search_bottom, i32 profile_top, i32 profile_bottom) {
    return nearest_cut<ACROSS>(area, axis_box(AXIS, search_lo, search_hi, search_top, search_bottom),
                               axis_box(AXIS, search_lo, search_hi, profile_top, profile_bottom), cut, end);
  };
  const i32 above_to = static_cast<i32>(place + 0.5f), below_from = static_cast<i32>(place - 0.5f);
  Found found{seek(top, above_to, nearest_above, above_to), seek(below_from, bottom, below_from, nearest_below)};
  if (!found.first) return {std::move(found.second), nullptr};
  if (found.second && std::abs(cut_place(*found.first, ACROSS) - cut_place(*found.second, ACROSS)) < SAME_PLACE) {
    move_end<ACROSS>(*found.first, START, std::min(cut_start(*found.first, ACROSS), cut_start(*found.second, ACROSS)));
    move_end<ACROSS>(*found.first, END, std::max(cut_end(*found.first, ACROSS), cut_end(*found.second, ACROSS)));
    measure_axis_cut<ACROSS>(area, area.box, *found.first);
    found.second.reset();
  }
  return found;
}
constexpr auto find_horizontal_cut_at_end = find_cut_at_end<Axis::Y>;
constexpr auto find_vertical_cut_at_end = find_cut_at_end<Axis::X>;

// Drops cuts that lie where the list has one already.
void drop_duplicate_cuts(Found& found, const DLIST<ZONE_PART>& cuts, Axis axis) {
  if (!extra_colcutstest) return;
  for (const ZONE_PART* cut : cuts)
    for (const CutPtr* same : {&found.first, &found.second})
      if (*same && cut_place(**same, axis) == cut_place(*cut, axis)) {
        found = {};
        return;
      }
}

enum class Settled { unchanged, changed, dropped };

// Attaches both ends of a cut to the region's edge, to the cut that continues it or to one that crosses it. `trim`: it
// ends there, too. Loose ends may seek a crossing cut once.
template <Axis AXIS>
Settled settle_cut(COLUMN_CUTS& cuts, const CUT_AREA& area, ZONE_PART& cut, bool trim, bool early) {
  constexpr Axis ACROSS = across(AXIS);
  constexpr auto find_crossing_at_end = AXIS == Axis::X ? find_vertical_cut_at_end : find_horizontal_cut_at_end;
  DLIST<ZONE_PART>& crossing = cuts.along(ACROSS);
  struct {
    bool attached = false;
    const ZONE_PART* crossing = nullptr;  // the next one, near or not
    Found found;
  } ends[2];
  bool changed = false;
  const auto stop_at = [&](End end, f32 place) {
    if (!trim || cut_at<AXIS>(cut, end) == place) return;
    move_end<AXIS>(cut, end, place);
    changed = true;
  };

  if (AXIS == Axis::X && cut_strength<AXIS>(area, area.box, cut) == 0) return Settled::dropped;
  for (const End end : {START, END}) {
    auto& [attached, next, found] = ends[end];
    attached = touches_edge<AXIS>(area.box, cut, end) || is_continued<AXIS>(cuts.along(AXIS), cut, end);
    if (attached) continue;
    next = crossing_at<AXIS>(cut, end, crossing);
    attached = next && distance_inside<AXIS>(cut, end, *next) <= next->thickness / 2 + cut.thickness;
    if (attached) stop_at(end, cut_place(*next, ACROSS));
  }
  i32 strength = AXIS == Axis::Y ? cut_strength<AXIS>(area, area.box, cut) : 1;
  if (strength == 0) return Settled::dropped;
  // Beside the end of a paragraph a lane may run on into a gap between the words of the next line.
  const auto is_last_piece = [&] {
    return is_continued<AXIS>(cuts.along(AXIS), cut, START) != is_continued<AXIS>(cuts.along(AXIS), cut, END);
  };
  if (AXIS == Axis::Y && is_last_piece() && vertical_cut_parts_one_line(area, cut)) return Settled::dropped;
  // What a crossing cut has parted is still strong, unless it may be a gap between words in a few lines.
  if (AXIS == Axis::Y && strength < STRONG && cut.length > FEW_LINES * cut.min_size)
    strength = static_cast<i32>(static_cast<f32>(strength) * length_in_all<AXIS>(cuts.vertical, cut) / cut.length);

  for (const End end : {START, END}) {
    auto& [attached, next, found] = ends[end];
    u8& done = end == START ? cut.start_done : cut.end_done;
    if (attached || done || !early || (AXIS == Axis::Y && !parts_text<AXIS>(area, cut))) continue;
    done = 1;
    found = find_crossing_at_end(cuts, area, cut, end);
    if (found.first) attached = true, next = nullptr;
  }
  if (strength < STRONG) {
    for (const End end : {START, END}) {
      auto& [attached, next, found] = ends[end];
      if (attached || !next || next == ends[1 - end].crossing) continue;
      attached = true;
      stop_at(end, cut_place(*next, ACROSS));
    }
    if (!ends[START].attached || !ends[END].attached) return Settled::dropped;
  }

  bool added = false;
  for (const End end : {START, END}) {
    Found& found = ends[end].found;
    drop_duplicate_cuts(found, crossing, ACROSS);
    if (!found.first) continue;
    f32 place = cut_place(*found.first, ACROSS);
    if (found.second) {
      const f32 second = cut_place(*found.second, ACROSS);
      place = end == START ? std::min(place, second) : std::max(place, second);
    }
    stop_at(end, place);
    for (CutPtr* one : {&found.first, &found.second})
      if (*one) (AXIS == Axis::X ? zone_part_insert_by_x : zone_part_insert_by_y)(one->release(), crossing);
    added = true;
  }
  if (changed) measure_axis_cut<AXIS>(area, area.box, cut);
  return changed || added ? Settled::changed : Settled::unchanged;
}
constexpr auto settle_horizontal_cut = settle_cut<Axis::X>;
constexpr auto settle_vertical_cut = settle_cut<Axis::Y>;

// Whether anything changed.
template <class SETTLE>
bool settle_cuts(DLIST<ZONE_PART>& cuts, SETTLE settle) {
  bool changed = false;
  for (ZONE_PART* cut = cuts.front(); cut;) {
    const Settled result = settle(*cut);
    ZONE_PART* next = cuts.get_next(cut);
    if (result == Settled::dropped) {
      cuts.unlink(cut);
      delete cut;
    }
    changed |= result != Settled::unchanged;
    cut = next;
  }
  return changed;
}

// Measures a part of a cut. Where the text is like that beside the whole, the cut has proved itself: its size stays,
// and half of the dirt is forgiven, so that no letter or speck tears a hole into a lane.
template <Axis AXIS>
void measure_part(const CUT_AREA& area, ZONE_PART& part) {
  const f32 size = part.min_size;
  measure_axis_cut<AXIS>(area, area.box, part);
  if (approximately_equal_double(size, part.min_size, CUT_SIZES_ALIKE)) part.min_size = size, part.ink /= 2;
}

// Ends a cut at a place inside of it, and begins another one there.
template <Axis AXIS>
void split_cut(DLIST<ZONE_PART>& cuts, const CUT_AREA& area, ZONE_PART& cut, f32 place) {
  ZONE_PART* rest = zone_part_from(cut);
  move_end<AXIS>(*rest, START, place);
  rest->start_done = 1;
  cuts.insert_after(&cut, rest);
  move_end<AXIS>(cut, END, place);
  cut.end_done = 1;
  measure_part<AXIS>(area, cut);
  measure_part<AXIS>(area, *rest);
}

}  // namespace

void settle_cut_network(COLUMN_CUTS& cuts, const CUT_AREA& area, bool early) {
  const i32 first_pass = early ? 0 : 1;
  bool changed = true;
  for (i32 passes = 0; changed && passes <= MOST_PASSES && !engine_state().cancelled(); passes += 2 - first_pass) {
    changed = false;
    for (i32 pass = first_pass; pass < 2; ++pass) {
      const bool trim = pass != 0;
      changed |= settle_cuts(cuts.horizontal,
                             [&](ZONE_PART& cut) { return settle_horizontal_cut(cuts, area, cut, trim, early); });
      changed |=
          settle_cuts(cuts.vertical, [&](ZONE_PART& cut) { return settle_vertical_cut(cuts, area, cut, trim, early); });
    }
  }
}

bool split_crossing_cuts(COLUMN_CUTS& cuts, const CUT_AREA& area) {
  bool any = false;
  for (ZONE_PART* h : cuts.horizontal)
    for (ZONE_PART* v : cuts.vertical) {
      if (!cuts_cross<Axis::X>(*h, *v)) continue;
      const f32 x = v->p1.x, y = h->p1.y;
      if (h->p1.x < x && x < h->p2.x) split_cut<Axis::X>(cuts.horizontal, area, *h, x), any = true;
      if (v->p1.y < y && y < v->p2.y) split_cut<Axis::Y>(cuts.vertical, area, *v, y), any = true;
    }
  return any;
}

}  // namespace zenk
