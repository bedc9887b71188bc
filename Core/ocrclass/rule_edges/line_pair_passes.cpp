#include "Core/ocrclass/rule_edges/line_pair_passes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "Core/ocrclass/rule_edges/edge_places.h"
#include "Core/ocrclass/rule_edges/edge_segments.h"

namespace zenk {

namespace {

constexpr i32 NEAR = 5;  // steps, or pixels along a line; as close as that segments go on without a gap

// --- Orders ---

template <DIRECTION D>
bool starts_before(const EDGE_SEGMENT& a, const EDGE_SEGMENT& b) {
  return place_along(a.start, D) < place_along(b.start, D);
}
constexpr auto segment_order_east = starts_before<EAST>;
constexpr auto segment_order_north = starts_before<NORTH>;
constexpr auto segment_order_west = starts_before<WEST>;
constexpr auto segment_order_south = starts_before<SOUTH>;
// Most are in order already.
void sort_segments(std::vector<EDGE_SEGMENT>& segments,
                   bool (*comes_before)(const EDGE_SEGMENT&, const EDGE_SEGMENT&)) {
  if (!std::is_sorted(segments.begin(), segments.end(), comes_before))
    std::stable_sort(segments.begin(), segments.end(), comes_before);
}
void sort_along(LINE_SEGMENT& line) {
  constexpr std::array ORDERS{segment_order_east, segment_order_north, segment_order_west, segment_order_south};
  sort_segments(line.segments, ORDERS[line.direction]);
}

// By outline, then along its chain.
bool segment_outline_order(const EDGE_SEGMENT& a, const EDGE_SEGMENT& b) {
  if (a.outline_number != b.outline_number) return a.outline_number < b.outline_number;
  return a.start_index != b.start_index ? a.start_index < b.start_index : a.end_index < b.end_index;
}
void sort_by_outline(LINE_SEGMENT& line) { sort_segments(line.segments, segment_outline_order); }

// --- Segments ---

i32 steps_of(const EDGE_SEGMENT& segment) { return segment.end_index - segment.start_index; }

// Points beside it on a line's fitted line.
F4COORD fitted_place(const LINE_SEGMENT& line, I2COORD point) {
  const F4COORD from = line.fitted_start, way = line.fitted_end - from;
  const F4COORD p{static_cast<f32>(point.x), static_cast<f32>(point.y)};
  if (is_row(line.direction)) return {p.x, way.x != 0 ? from.y + (p.x - from.x) * way.y / way.x : from.y};
  return {way.y != 0 ? from.x + (p.y - from.y) * way.x / way.y : from.x, p.y};
}

// Moves both ends onto the corners of the outline: past the steps with which it comes up to the edge, and those with
// which it leaves it.
void snap_segment_ends(EDGE_SEGMENT& segment, DIRECTION d) {
  const int turn_in = (d + 1) & 3, turn_out = (d + 3) & 3;
  OUTLINE_WALKER start = segment_start(segment), end = segment_end(segment);
  i32 n = steps_of(segment), skipped = 0, dropped = 0;
  for (OUTLINE_WALKER next = start; skipped < n; ++skipped, start = next) {
    next.next();
    if (start.code() == d && next.code() != turn_in) break;
  }
  n -= skipped;
  for (OUTLINE_WALKER last = end; dropped < n; ++dropped, end = last) {
    last.previous();
    OUTLINE_WALKER before = last;
    before.previous();
    if (last.code() == d && before.code() != turn_out) break;
  }
  if (dropped == n) return;
  set_segment_end(segment, end, -dropped);
  set_segment_start(segment, start, skipped);
}

// Widens a segment by another one of the same outline that begins within it or just behind.
void merge_segment_extent(EDGE_SEGMENT& segment, const EDGE_SEGMENT& other) {
  if (other.end_index <= segment.end_index) return;
  segment.end = other.end;
  segment.end_index = other.end_index;
  segment.fitted_end = other.fitted_end;
}

// --- Gaps between segments ---

EDGE_SEGMENT make_gap_segment(const LINE_WORK_RECORD& work, const EDGE_SEGMENT& before, const OUTLINE_WALKER& start,
                              const OUTLINE_WALKER& end, i32 first, i32 steps) {
  EDGE_SEGMENT segment = before;
  set_segment_end(segment, end, first + steps);
  set_segment_start(segment, start, first + steps_of(before));
  snap_segment_ends(segment, before.line->direction);
  segment.fitted_start = fitted_place(*before.line, segment.start);
  segment.fitted_end = fitted_place(*before.line, segment.end);
  segment.offset = edge_offset(work, before.line->direction, segment.fitted_start, segment.fitted_end);
  return segment;
}

void add_gap_run(const EDGE_SEGMENT& run, std::vector<EDGE_SEGMENT>& segments) {
  if (way_along(run, run.line->direction) > 0) segments.push_back(run);
}

// Appends what the outline has along the edge on its way from one segment to the next one: where characters touch the
// line, little is left of it between them. The way may lead far off; it is not followed for longer than around them.
void scan_gap_runs(const LINE_WORK_RECORD& work, const EDGE_SEGMENT& segment, const EDGE_SEGMENT& next, bool inverse,
                   std::vector<EDGE_SEGMENT>& found) {
  constexpr i32 INTO_STROKE = 2, OUT_OF_IT = 1;    // rows
  constexpr i32 MOST_STEPS = 100, OF_LENGTH = 20;  // the second for each pixel of the gap
  const DIRECTION d = segment.line->direction;
  const i32 length = place_along(next.start, d) - place_along(segment.end, d);
  if (length <= NEAR) return;
  const bool body_is_behind = (d == WEST || d == SOUTH) != inverse;
  const i32 a = place_across(segment.end, d), b = place_across(next.start, d);
  const i32 lo = std::min(a, b) - (body_is_behind ? OUT_OF_IT : INTO_STROKE);
  const i32 hi = std::max(a, b) + (body_is_behind ? INTO_STROKE : OUT_OF_IT);
  const auto is_in_gap = [&](const OUTLINE_WALKER& at) {
    const i32 along = place_along(at, d) - place_along(segment.end, d), across = place_across(at, d);
    return along >= 0 && along <= length && across >= lo && across <= hi;
  };
  const i32 steps = std::min(next.start_index - segment.end_index, MOST_STEPS + OF_LENGTH * length);
  OUTLINE_WALKER at = segment_end(segment), start = at;
  i32 first = -1;  // step of the open run
  for (i32 i = 0; i <= steps; ++i, at.next()) {
    const bool goes_on = i < steps && is_in_gap(at) && at.code() != opposite(d);
    if (first < 0 && goes_on && at.code() == d) {
      first = i, start = at;
    } else if (first >= 0 && !goes_on) {
      add_gap_run(make_gap_segment(work, segment, start, at, first, i - first), found);
      first = -1;
    }
  }
}

// The segments stand in the order of the outlines.
void fill_segment_gaps(const LINE_WORK_RECORD& work, LINE_SEGMENT& line, bool inverse) {
  std::vector<EDGE_SEGMENT> filled;
  filled.reserve(line.segments.size());
  for (const EDGE_SEGMENT& segment : line.segments) {
    if (!filled.empty() && filled.back().outline_number == segment.outline_number) {
      const EDGE_SEGMENT last = filled.back();
      scan_gap_runs(work, last, segment, inverse, filled);
    }
    filled.push_back(segment);
  }
  line.segments = std::move(filled);
}

// --- Joining ---

// Whether the outline runs straight from the end of one segment to the start of the next one.
bool goes_on(const EDGE_SEGMENT& segment, const EDGE_SEGMENT& next, i32 steps, DIRECTION d) {
  if (place_along(next.start, d) < place_along(segment.end, d)) return false;
  if (steps < NEAR) return true;
  const i32 a = place_across(segment.end, d), b = place_across(next.start, d);
  const i32 lo = std::min(a, b) - 1, hi = std::max(a, b) + 1;
  OUTLINE_WALKER at = segment_end(segment);
  for (; steps > 0; --steps, at.next())
    if (place_across(at, d) < lo || place_across(at, d) > hi || at.code() == opposite(d)) return false;
  return true;
}

// Joins neighbours on each outline. They stand in its order.
void jon_segments(LINE_SEGMENT& line) {
  const DIRECTION d = line.direction;
  std::vector<EDGE_SEGMENT> joined;
  joined.reserve(line.segments.size());
  std::size_t first = 0;  // on the same outline
  const auto close_chain = [&] {
    if (joined.size() < first + 2) return;
    EDGE_SEGMENT& last = joined.back();
    const EDGE_SEGMENT& next = joined[first];
    const i32 count = last.outline->count;
    if (last.end_index > next.start_index + count) return;
    if (!goes_on(last, next, next.start_index + count - last.end_index, d)) return;
    last.end = next.end;
    last.end_index = next.end_index + count;
    last.fitted_end = next.fitted_end;
    joined.erase(joined.begin() + static_cast<std::ptrdiff_t>(first));
  };
  for (const EDGE_SEGMENT& segment : line.segments) {
    if (!joined.empty() && joined.back().outline_number != segment.outline_number) {
      close_chain();
      first = joined.size();
    }
    if (joined.size() > first) {
      EDGE_SEGMENT& last = joined.back();
      const i32 steps = segment.start_index - last.end_index;
      if (steps <= 0 || goes_on(last, segment, steps, d)) {
        merge_segment_extent(last, segment);
        continue;
      }
    }
    joined.push_back(segment);
  }
  close_chain();
  line.segments = std::move(joined);
}

// Drops segments that stand off from the edge around them, as serifs close to the line do.
void drop_outliers(LINE_SEGMENT& line, f64 tolerance) {
  EDGE_PLACES places(line);
  const auto stands_off = [&](const EDGE_SEGMENT& s) { return std::abs(s.offset - places.at(s)) > tolerance; };
  if (!std::ranges::all_of(line.segments, stands_off)) std::erase_if(line.segments, stands_off);
}

// Parts two segments of one chain by as many steps as they have in common; the shorter one gives way.
void drop_overlap(EDGE_SEGMENT& segment, EDGE_SEGMENT& next, i32 common) {
  if (steps_of(next) <= steps_of(segment))
    set_segment_start(next, segment_end(segment), common);
  else
    set_segment_end(segment, segment_start(next), -common);
}

// Takes off what an edge has beyond a point at its start or end, but for as much as the end of a stroke may be aslant.
void cut_back(LINE_SEGMENT& edge, I2COORD limit, bool at_start) {
  const DIRECTION d = edge.direction;
  const auto is_beyond = [&](const auto& p) {
    const i32 way = place_along(limit, d) - place_along(p, d);
    return (at_start ? way : -way) > std::abs(place_across(limit, d) - place_across(p, d));
  };
  if (!is_beyond(at_start ? edge.start : edge.end)) return;
  sort_along(edge);
  std::vector<EDGE_SEGMENT>& segments = edge.segments;
  if (at_start) {
    auto first = segments.begin();
    while (first + 1 != segments.end() && is_beyond(first->end)) ++first;
    segments.erase(segments.begin(), first);
  } else {
    while (segments.size() > 1 && is_beyond(segments.back().start)) segments.pop_back();
  }
  EDGE_SEGMENT& segment = at_start ? segments.front() : segments.back();
  OUTLINE_WALKER at = at_start ? segment_start(segment) : segment_end(segment);
  i32 steps = 0;
  for (; steps < steps_of(segment) && is_beyond(at); ++steps) at_start ? at.next() : at.previous();
  if (at_start) {
    set_segment_start(segment, at, steps);
    edge.start = segment.start;
    edge.fitted_start = segment.fitted_start = fitted_place(edge, segment.start);
  } else {
    set_segment_end(segment, at, -steps);
    edge.end = segment.end;
    edge.fitted_end = segment.fitted_end = fitted_place(edge, segment.end);
  }
}

// Whether a character joins an edge where it ends, so that the other edge may go on below it.
bool ends_at_character(const LINE_WORK_RECORD& work, const LINE_SEGMENT& edge, const LINE_SEGMENT& other,
                       bool at_start) {
  constexpr i32 HIGH = 3, STEPS = 12;  // out of the line, within so many steps
  const i32 widest = work_image_resolution(work) / 5;
  const DIRECTION d = edge.direction;
  const EDGE_SEGMENT& segment = at_start ? edge.segments.front() : edge.segments.back();
  OUTLINE_WALKER at = at_start ? segment_start(segment) : segment_end(segment);
  const i32 row = place_across(at, d), outwards = edge.offset > other.offset ? 1 : -1;
  const I2COORD limit = at_start ? other.end : other.start;
  if (std::abs(place_along(limit, d) - place_along(at, d)) > widest) return false;
  for (i32 i = 0; i < STEPS; ++i) {
    const i32 out = (place_across(at, d) - row) * outwards;
    if (out >= HIGH) return true;
    if (out < 0) return false;
    at_start ? at.previous() : at.next();
  }
  return false;
}

}  // namespace

OUTLINE_WALKER segment_start(const EDGE_SEGMENT& segment) {
  OUTLINE_WALKER at(*segment.outline);
  at.index = segment.start_index % segment.outline->count;
  at.x = segment.start.x, at.y = segment.start.y;
  return at;
}

OUTLINE_WALKER segment_end(const EDGE_SEGMENT& segment) {
  OUTLINE_WALKER at(*segment.outline);
  at.index = segment.end_index % segment.outline->count;
  at.x = segment.end.x, at.y = segment.end.y;
  return at;
}

void set_segment_start(EDGE_SEGMENT& segment, const OUTLINE_WALKER& at, i32 steps) {
  segment.start = {static_cast<i16>(at.x), static_cast<i16>(at.y)};
  segment.start_index += steps;
  const i32 count = segment.outline->count;
  const i32 turns = segment.start_index >= count ? count : segment.start_index < 0 ? -count : 0;
  segment.start_index -= turns;
  segment.end_index -= turns;
}

void set_segment_end(EDGE_SEGMENT& segment, const OUTLINE_WALKER& at, i32 steps) {
  segment.end = {static_cast<i16>(at.x), static_cast<i16>(at.y)};
  segment.end_index += steps;
}

void drop_segments_across(LINE_SEGMENT& line) {
  constexpr f64 BEYOND = 0.5;  // pixels
  EDGE_PLACES partner(*line.partner);
  const f64 inwards = line.partner->offset > line.offset ? 1 : -1;
  std::erase_if(line.segments,
                [&](const EDGE_SEGMENT& segment) { return inwards * (segment.offset - partner.at(segment)) > BEYOND; });
}

void sort_join_segments(const LINE_WORK_RECORD& work, LINE_SEGMENT& line, const POLY_STEP& outline) {
  constexpr f64 COLUMN_TOLERANCE = 3;
  const DIRECTION d = line.direction;
  drop_outliers(line, is_row(d) ? work.cluster_tolerance : COLUMN_TOLERANCE);
  for (EDGE_SEGMENT& segment : line.segments) {
    if (segment.end_index < segment.start_index) segment.end_index += segment.outline->count;
    snap_segment_ends(segment, d);
  }
  sort_by_outline(line);
  fill_segment_gaps(work, line, poly_test_flag(outline, POLY_INVERSE));
  jon_segments(line);
  line.length = 0;
  line.own = false;
  for (const EDGE_SEGMENT& segment : line.segments) {
    line.length += way_along(segment, d);
    line.own = line.own || segment.outline == &outline;
  }
}

void segment_cross_pass(const LINE_WORK_RECORD& work, LINE_SEGMENT& line) {
  const DIRECTION d = line.direction;
  sort_along(line);
  std::vector<EDGE_SEGMENT> kept;
  kept.reserve(line.segments.size());
  for (EDGE_SEGMENT segment : line.segments) {
    if (!kept.empty() && place_along(segment.start, d) < place_along(kept.back().end, d)) {
      const i32 reached = place_along(kept.back().end, d);
      OUTLINE_WALKER at = segment_start(segment);
      i32 steps = 0;
      for (; steps < steps_of(segment) && place_along(at, d) < reached; ++steps) at.next();
      if (steps == steps_of(segment)) continue;
      set_segment_start(segment, at, steps);
      segment.fitted_start = fitted_place(line, segment.start);
      segment.offset = edge_offset(work, d, segment.fitted_start, segment.fitted_end);
    }
    kept.push_back(segment);
  }
  line.segments = std::move(kept);
}

void segment_pair_pass(const LINE_WORK_RECORD& work, LINE_SEGMENT& line) {
  LINE_SEGMENT& partner = *line.partner;
  if (line.segments.empty() || partner.segments.empty()) return;
  const I2COORD start = line.start, end = partner.end;
  if (!ends_at_character(work, partner, line, false)) cut_back(line, end, true);
  if (!ends_at_character(work, line, partner, true)) cut_back(partner, start, false);
}

void split_segment_lists(LINE_SEGMENT& line) {
  constexpr i32 CORNER = 2;  // steps by which a segment may stick out behind one of the other edge
  LINE_SEGMENT& partner = *line.partner;
  line.segments.insert(line.segments.end(), partner.segments.begin(), partner.segments.end());
  partner.segments.clear();
  sort_by_outline(line);
  std::vector<EDGE_SEGMENT> kept;
  kept.reserve(line.segments.size());
  std::size_t first = 0;  // on the same outline
  const auto close_chain = [&] {
    if (kept.size() < first + 2) return;
    const i32 common = kept.back().end_index - kept[first].start_index - kept[first].outline->count;
    if (common > 0) drop_overlap(kept.back(), kept[first], common);
  };
  for (const EDGE_SEGMENT& segment : line.segments) {
    if (!kept.empty() && kept.back().outline_number != segment.outline_number) {
      close_chain();
      first = kept.size();
    }
    kept.push_back(segment);
    if (kept.size() < first + 2) continue;
    EDGE_SEGMENT &last = kept[kept.size() - 2], &next = kept.back();
    const i32 common = last.end_index - next.start_index;
    if (common < 0) continue;
    if (next.line == last.line) {
      merge_segment_extent(last, next);
      kept.pop_back();
    } else if (next.end_index <= last.end_index + CORNER) {
      kept.pop_back();
    } else {
      drop_overlap(last, next, common);
    }
  }
  close_chain();
  std::erase_if(kept, [](const EDGE_SEGMENT& segment) { return steps_of(segment) <= 0; });
  line.segments = std::move(kept);
}

}  // namespace zenk
