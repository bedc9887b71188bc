#include "Core/ocrclass/rule_edges/line_tests.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <string>
#include <utility>
#include <vector>

#include "Core/ocrclass/rule_edges/edge_places.h"
#include "Core/ocrclass/rule_edges/line_clusters.h"
#include "thresholds/line_removal_thresholds.h"

namespace zenk {

namespace {

constexpr f64 WELL_FILLED = 0.66;

i32 span_of(const LINE_SEGMENT& line) {
  return place_along(line.segments.back().end, line.direction) -
         place_along(line.segments.front().start, line.direction);
}

// How far the stroke of a line on that outline may be dented. A thin solid bar may be so for most of its thickness.
f32 deepest_dent(const POLY_STEP& outline, DIRECTION d) {
  constexpr i32 THIN = 15;
  constexpr f64 SOLID = 0.98;
  constexpr f32 DENT = 5, DENT_OF_BAR = 0.866f;
  const i32 w = outline.box.width(), h = outline.box.height(), thickness = is_row(d) ? h : w;
  const bool is_bar = thickness < THIN && w > 1 && std::abs(outline.area) > SOLID * w * h;
  return is_bar ? DENT_OF_BAR * static_cast<f32>(thickness) : DENT;
}

// Tells how an outline leaves the edge of a stroke at the ends of a segment: outwards, where something touches the
// stroke, or inwards, where the stroke ends or the edge is one of a row of letters.
class END_TEST {
 public:
  END_TEST(const POLY_STEP& outline, const LINE_SEGMENT& line) : deepest_(deepest_dent(outline, line.direction)) {
    const F4COORD way = line.fitted_end - line.fitted_start;
    way_ = way * (1 / std::max(std::sqrt(dot(way, way)), 1.0));
    inwards_ = poly_test_flag(outline, POLY_INVERSE) ? -1.0f : 1.0f;
    for (int code = 0; code < 4; ++code) {
      const I2COORD step = step_vector(code);
      steps_[code] = place_of(static_cast<f32>(step.x), static_cast<f32>(step.y));
    }
  }

  bool goes_inwards(const EDGE_SEGMENT& segment, bool at_end) const {
    constexpr i32 FARTHEST = 100;  // steps
    constexpr f32 GOES_ON = 10;    // pixels along the edge; then the segment was not all of it
    const POLY_STEP& outline = *segment.outline;
    const i32 count = outline.count;
    const I2COORD end = at_end ? segment.end : segment.start;
    const F4COORD edge = at_end ? segment.fitted_end : segment.fitted_start;
    PLACE at = place_of(static_cast<f32>(end.x) - edge.x, static_cast<f32>(end.y) - edge.y);
    i32 index = (at_end ? segment.end_index : segment.start_index) % count;
    for (i32 steps = std::min(FARTHEST, count); steps > 0; --steps) {
      if (at_end) {
        const PLACE& step = steps_[step_code_at(outline, index)];
        at.depth += step.depth, at.along += step.along;
        if (++index == count) index = 0;
      } else {
        if (--index < 0) index = count - 1;
        const PLACE& step = steps_[step_code_at(outline, index)];
        at.depth -= step.depth, at.along -= step.along;
      }
      if (at.depth > deepest_) return true;
      const f32 ahead = at_end ? at.along : -at.along;
      if (at.depth < -deepest_ || ahead > GOES_ON) return false;
      if (ahead < -deepest_) return at.depth > 0;  // around the end of a thin stroke
    }
    return false;
  }

 private:
  struct PLACE {
    f32 depth, along;  // into the stroke, and with the edge
  };
  PLACE place_of(f32 x, f32 y) const { return {inwards_ * (x * way_.y - y * way_.x), x * way_.x + y * way_.y}; }

  F4COORD way_;  // of length 1
  f32 inwards_;
  f32 deepest_;
  std::array<PLACE, 4> steps_;  // by their codes
};

// Drops the short edges that end inwards on both sides, as those of letters do, and finds the segments ahead of which
// the line must be parted.
std::vector<std::size_t> find_cuts(const POLY_STEP& outline, i32 segment_width, LINE_SEGMENT& line) {
  const END_TEST test(outline, line);
  std::vector<std::size_t> cuts;
  std::size_t kept = 0;
  bool last_to_inside = false;
  for (const EDGE_SEGMENT& segment : line.segments) {
    const bool to_inside = test.goes_inwards(segment, true);
    const bool may_be_letter = to_inside && std::abs(way_along(segment, line.direction)) <= segment_width;
    const bool from_inside = (may_be_letter || last_to_inside) && test.goes_inwards(segment, false);
    if (from_inside && may_be_letter) continue;
    if (last_to_inside && from_inside) cuts.push_back(kept);
    last_to_inside = to_inside;
    line.segments[kept++] = segment;
  }
  line.segments.resize(kept);
  return cuts;
}

// Of two neighbours that do not follow each other along the line, the one that stands off goes, else the shorter one.
void prune_disordered_segments(LINE_SEGMENT& line) {
  constexpr f64 ASIDE = 1;  // pixels
  const DIRECTION d = line.direction;
  EDGE_PLACES places(line);
  const auto is_better = [&](const EDGE_SEGMENT& a, const EDGE_SEGMENT& b) {
    const f64 nearer = std::abs(b.offset - places.at(b)) - std::abs(a.offset - places.at(a));
    return std::abs(nearer) > ASIDE ? nearer > 0 : std::abs(way_along(a, d)) > std::abs(way_along(b, d));
  };
  std::vector<EDGE_SEGMENT>& segments = line.segments;
  std::size_t kept = 1;
  for (std::size_t i = 1; i < segments.size(); ++i) {
    const EDGE_SEGMENT &a = segments[kept - 1], &b = segments[i];
    if (place_along(b.start, d) > place_along(a.start, d) && place_along(b.end, d) > place_along(a.end, d))
      segments[kept++] = b;
    else if (is_better(b, a))
      segments[kept - 1] = b;
  }
  if (kept == segments.size()) return;
  segments.resize(kept);
  line_measure(line);
}

// Reduces a line to its first long segment; false without one. Each further one becomes a line of its own, ahead of it.
bool rescue_long_segment(const POLY_STEP& outline, LINE_SEGMENT& line, LINE_LIST& lines) {
  constexpr i32 LONG = 150;  // pixels
  const auto is_short = [&](const EDGE_SEGMENT& s) { return std::abs(way_along(s, line.direction)) <= LONG; };
  if (std::ranges::all_of(line.segments, is_short)) return false;
  std::erase_if(line.segments, is_short);
  while (line.segments.size() > 1) {
    LINE_SEGMENT* last = split_line_at(line, line.segments.size() - 1).release();
    last->own = last->segments.front().outline == &outline;
    lines.insert_before(&line, last);
  }
  line_measure(line);
  return true;
}

// The length of a line that is broken, but for the most part there.
i32 whole_span(const LINE_SEGMENT& line) {
  if (line.segments.empty()) return 0;
  i32 length = 0;
  for (const EDGE_SEGMENT& segment : line.segments) length += way_along(segment, line.direction);
  const i32 span = span_of(line);
  return static_cast<f32>(length) >= WELL_FILLED * static_cast<f32>(span) ? span : 0;
}

// Leaves of a line that is too bare what it has in long segments. What touches a rule may hide most of its outer edge;
// holes that only happen to end in one line, as those of letters do, have more between them than edge.
void check_fill(const LINE_WORK_RECORD& work, const POLY_STEP& outline, LINE_SEGMENT& line, LINE_LIST& lines) {
  constexpr f64 LEAST_OF_OUTER_EDGE = 0.2;
  const f64 least = line.own ? LEAST_OF_OUTER_EDGE : WELL_FILLED;
  if (line.fill < least && !rescue_long_segment(outline, line, lines)) reject_line(work, line, "bare");
}

// Sets what the segments of a line in the list tell, and whether they are enough.
void classify_line(const LINE_WORK_RECORD& work, const POLY_STEP& outline, LINE_SEGMENT& line, LINE_LIST& lines) {
  const auto is_own = [&](const EDGE_SEGMENT& segment) { return segment.outline == &outline; };
  line_measure(line);
  line.own = std::ranges::any_of(line.segments, is_own);
  check_fill(work, outline, line, lines);
  line.own = std::ranges::any_of(line.segments, is_own);
}

}  // namespace

void classify_lines(const LINE_WORK_RECORD& work, const POLY_STEP& outline, i32 segment_width, LINE_LIST& lines) {
  const auto is_short = [&](const LINE_SEGMENT& line) {
    return line.segments.empty() || std::abs(span_of(line)) <= segment_width;
  };
  for (DLIST_ITERATOR<LINE_SEGMENT> at(lines); *at;) {
    LINE_SEGMENT& line = **at;
    if (!is_short(line)) prune_disordered_segments(line);
    if (!is_short(line)) {
      const std::vector<std::size_t> cuts = find_cuts(outline, segment_width, line);
      const i32 whole = whole_span(line);
      // From the end, so that each segment moves once.
      for (auto cut = cuts.rbegin(); cut != cuts.rend(); ++cut) {
        std::unique_ptr<LINE_SEGMENT> part = split_line_at(line, *cut);
        if (is_short(*part)) continue;
        LINE_SEGMENT* behind = part.release();
        behind->whole = whole;
        lines.insert_before(&line, behind);
        classify_line(work, outline, *behind, lines);
      }
      if (!cuts.empty()) line.whole = whole;
    }
    if (is_short(line)) {
      delete at.remove();
    } else {
      classify_line(work, outline, line, lines);
      ++at;
    }
  }
}

void trim_line_end_hooks(LINE_LIST& lines) {
  constexpr i32 SHORT = 20;  // pixels
  for (LINE_SEGMENT* line : lines) {
    const DIRECTION d = line->direction;
    const auto is_hook = [d](const EDGE_SEGMENT& end, const EDGE_SEGMENT& next, F4COORD from, F4COORD to) {
      const i32 length = std::abs(way_along(end, d));
      if (length >= SHORT || length >= std::abs(way_along(next, d))) return false;
      const f32 jump = std::abs(place_across(to, d) - place_across(from, d));
      return jump > 1 && jump > place_along(to, d) - place_along(from, d);
    };
    const std::vector<EDGE_SEGMENT>& s = line->segments;
    if (s.size() < 3) continue;
    if (is_hook(s[0], s[1], s[0].fitted_end, s[1].fitted_start)) line_drop_edge_segment(*line, 0);
    const std::size_t last = s.size() - 1;
    if (s.size() >= 3 && is_hook(s[last], s[last - 1], s[last - 1].fitted_end, s[last].fitted_start))
      line_drop_edge_segment(*line, last);
  }
}

void reject_line(const LINE_WORK_RECORD& work, LINE_SEGMENT& line, const char* reason) {
  line.keep = false;
  if (!touchline_setunderline || !work.draw) return;
  work.draw((std::string("setunderline(false): ") + reason).c_str(), line.start, line.end, LINE_MARK::REFUSED);
}

}  // namespace zenk
