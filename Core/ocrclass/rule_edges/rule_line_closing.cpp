#include "Core/ocrclass/rule_edges/rule_line_closing.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <span>
#include <utility>
#include <vector>

#include "Core/ocrclass/outlines/outline_drawing.h"
#include "host/base/log.h"
#include "host/image/image_ops.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

i32 dot(I2COORD a, I2COORD b) { return a.x * b.x + a.y * b.y; }

f32 from(const LINE_STROKE& s) { return s.begin ? s.begin->key : -std::numeric_limits<f32>::infinity(); }
f32 to(const LINE_STROKE& s) { return s.end ? s.end->key : std::numeric_limits<f32>::infinity(); }
f32 width(const LINE_STROKE& s) { return to(s) - from(s); }

// A ragged edge, no stroke: it stands out by no more than a pixel.
bool is_flat(const LINE_STROKE& s) {
  if (!s.begin || !s.end || s.begin->partner != s.end) return false;
  return static_cast<f32>((s.begin->is_piece() ? s.begin : s.end)->steps.size()) < std::abs(width(s)) + 4;
}

// How far a stroke may have moved along the line when it comes out on the other side: a slanted one moves by about the
// line's thickness.
f32 drift(const OUTLINE_SEGMENT& a, const OUTLINE_SEGMENT& b) {
  constexpr f32 LARGEST = 10;
  const I2COORD way = b.start - a.start;
  const f32 along = b.key - a.key;
  return std::min(std::sqrt(std::max(0.0f, static_cast<f32>(dot(way, way)) - along * along)), LARGEST);
}

f32 gap_between(const LINE_STROKE& a, const LINE_STROKE& b) {
  return std::max(from(a), from(b)) - std::min(to(a), to(b));
}

// Whether strokes that stand side by side on the two edges are one that crosses the line aslant.
bool crosses_aslant(const LINE_STROKE& a, const LINE_STROKE& b) {
  constexpr f32 MOST_WIDTHS = 3;
  return a.begin && a.end && b.begin && b.end && gap_between(a, b) <= drift(*a.begin, *b.begin) &&
         width(a) <= MOST_WIDTHS * width(b) && width(b) <= MOST_WIDTHS * width(a);
}

// A way over pixel corners along a line and across it. Edges are counted as in LINE_STROKE::forward.
class LINE_WAY {
 public:
  LINE_WAY(const EDGE_COURSES& courses, I2COORD start, std::vector<u8>& codes)
      : courses_(courses), at_(start), codes_(codes) {}

  I2COORD at() const { return at_; }
  void go_straight(I2COORD point) {
    append_straight_steps(point - at_, codes_);
    at_ = point;
  }
  void go_along(bool edge, I2COORD point) {
    if (!courses_[edge]) return go_straight(point);
    courses_[edge]->append_steps(at_, point, codes_);
    at_ = point;
  }
  // From an edge to a point of the other one. Where they lie apart along the line, the end that is farther in the
  // direction `outside` (1, -1) keeps to its edge until it faces the other.
  void go_across(bool edge, I2COORD point, i32 outside) {
    constexpr i32 ASLANT = 2;  // places, besides as many as the line is thick
    const EDGE_COURSE *from = courses_[edge], *to = courses_[!edge];
    if (!from || !to || outside == 0) return go_straight(point);
    const DIRECTION d = from->direction;
    const i32 way = place_along(point, d) - place_along(at_, d);
    if (std::abs(way) <= std::abs(place_across(point, d) - place_across(at_, d)) + ASLANT) return go_straight(point);
    const f32 behind = way > 0 ? -0.5f : 0.5f;
    if (way * outside < 0) {
      go_along(edge, from->point_at(place_along(point, d), behind));
      go_straight(point);
    } else {
      go_straight(to->point_at(place_along(at_, d), -behind));
      go_along(!edge, point);
    }
  }
  // Over to the other edge, along it and back.
  void go_around(bool edge, I2COORD point) {
    const EDGE_COURSE* other = courses_[!edge];
    if (!other) return go_straight(point);
    const i32 from = place_along(at_, other->direction), to = place_along(point, other->direction);
    const f32 ahead = to > from ? 0.5f : -0.5f;
    go_straight(other->point_at(from, ahead));
    go_along(!edge, other->point_at(to, -ahead));
    go_straight(point);
  }

 private:
  const EDGE_COURSES& courses_;
  I2COORD at_;
  std::vector<u8>& codes_;
};

// Which ends belong together.
class CONNECTIONS {
 public:
  std::vector<std::pair<OUTLINE_SEGMENT*, OUTLINE_SEGMENT*>> pairs;

  // Either may be missing. What finds no other one waits for the next.
  void add(OUTLINE_SEGMENT* a, OUTLINE_SEGMENT* b) {
    if (a && b && a->is_piece() != b->is_piece()) {
      pairs.emplace_back(a, b);
      return;
    }
    for (OUTLINE_SEGMENT* end : {a, b}) {
      if (!end) continue;
      if (!waiting_.empty() && waiting_.back()->is_piece() != end->is_piece()) {
        pairs.emplace_back(waiting_.back(), end);
        waiting_.pop_back();
      } else {
        waiting_.push_back(end);
      }
    }
  }

 private:
  std::vector<OUTLINE_SEGMENT*> waiting_;  // all of one kind
};

// Strokes from both sides that meet across the line become one: their outer ends are connected through the line, the
// gaps between them along its edges. The strokes are sorted by where they begin.
void connect_group(std::span<const LINE_STROKE> group, f32 reach, CONNECTIONS& connections) {
  const LINE_STROKE *first[2] = {}, *last[2] = {};
  for (const LINE_STROKE& stroke : group) {
    if (!first[stroke.forward]) first[stroke.forward] = &stroke;
    last[stroke.forward] = &stroke;
  }
  const auto fit = [&](const OUTLINE_SEGMENT* a, const OUTLINE_SEGMENT* b) {
    return a && b ? std::abs(a->key - b->key) <= reach : a == b;
  };
  if (first[0] && first[1] && fit(first[0]->begin, first[1]->begin) && fit(last[0]->end, last[1]->end)) {
    connections.add(first[0]->begin, first[1]->begin);
    const LINE_STROKE* before[2] = {};
    for (const LINE_STROKE& stroke : group) {
      const LINE_STROKE*& previous = before[stroke.forward];
      if (previous) connections.add(previous->end, stroke.begin);
      previous = &stroke;
    }
    connections.add(last[0]->end, last[1]->end);
  } else {
    for (const LINE_STROKE& stroke : group) connections.add(stroke.begin, stroke.end);
  }
}

CONNECTIONS match_strokes(std::vector<LINE_STROKE>& strokes, f32 reach) {
  std::erase_if(strokes, [](const LINE_STROKE& stroke) { return !stroke.begin && !stroke.end; });
  std::ranges::stable_sort(strokes, {}, from);
  CONNECTIONS connections;
  std::vector<LINE_STROKE> group;
  const LINE_STROKE* latest[2] = {};  // of the group, on each edge
  for (std::size_t i = 0; i < strokes.size(); ++i) {
    const LINE_STROKE& stroke = strokes[i];
    const LINE_STROKE* across = latest[!stroke.forward];
    const bool meets_next =
        i + 1 < strokes.size() && strokes[i + 1].forward != stroke.forward && gap_between(stroke, strokes[i + 1]) < 0;
    if (is_flat(stroke) && !meets_next && !(across && gap_between(*across, stroke) < 0)) {
      connections.add(stroke.begin, stroke.end);
      continue;
    }
    const bool belongs = across && (gap_between(*across, stroke) < 0 ||
                                    (group.size() == 1 && !meets_next && crosses_aslant(*across, stroke)));
    if (!belongs) {
      connect_group(group, reach, connections);
      group.clear();
      latest[0] = latest[1] = nullptr;
    }
    group.push_back(stroke);
    latest[stroke.forward] = &stroke;
  }
  connect_group(group, reach, connections);
  return connections;
}

// The upright pixel edges that an outline passes, each on its way up or down.
class PASSED_EDGES {
 public:
  explicit PASSED_EDGES(const POLY_STEP& outline)
      : box_(outline.box),
        columns_(static_cast<std::size_t>(box_.width()) + 1),
        passed_(columns_ * static_cast<std::size_t>(box_.height()) * 2) {
    for_each_vertical_step(outline, [this](i32 x, i32 y, bool upwards) { passed_[place(x, y, upwards)] = true; });
  }
  // The steps of a part of it that run the same way, less those that run against it.
  i32 agree(const POLY_STEP& part) const {
    i32 count = 0;
    for_each_vertical_step(part, [&](i32 x, i32 y, bool upwards) {
      count += passed_[place(x, y, upwards)];
      count -= passed_[place(x, y, !upwards)];
    });
    return count;
  }

 private:
  template <class VISIT>
  static void for_each_vertical_step(const POLY_STEP& outline, VISIT&& visit) {
    for_each_step(outline, [&](i32 x, i32 y, int code) {
      if (code % 2 != 0) visit(x, code == 1 ? y - 1 : y, code == 1);
    });
  }
  std::size_t place(i32 x, i32 y, bool upwards) const {
    return (static_cast<std::size_t>(y - box_.y0) * columns_ + static_cast<std::size_t>(x - box_.x0)) * 2 + upwards;
  }

  I2BOX box_;
  std::size_t columns_;
  std::vector<bool> passed_;
};

void turn_round(POLY_STEP& outline) {
  std::vector<u8> codes(static_cast<std::size_t>(outline.count));
  outline_get_steps(outline, 0, codes);
  std::ranges::reverse(codes);
  for (u8& code : codes) code ^= 2;
  outline_set_chain(outline, outline.start, codes);
}

// Traces what the outline fills, and appends the outlines of that. They run the way round in which it passes most of
// them: some may be ink and others holes.
void trace_again(const POLY_STEP& outline, POLY_LIST& out) {
  PIXELS bitmap;
  if (!bitmap.allocate(outline.box.width(), outline.box.height(), 1, 300, 300)) return;
  outline_draw_into_pixels(outline, 0, 0, bitmap);
  pixels_parity_fill(bitmap);
  const ContourTree tree = ImageSegmentContour(bitmap, nullptr);
  const PASSED_EDGES passed(outline);
  for (const Contour& contour : tree.contours) {
    auto* piece = new POLY_STEP;
    out.append_at_end(piece);
    outline_from_contour(*piece, tree, contour);
    poly_shift(*piece, outline.box.top_left());
    if (passed.agree(*piece) < 0) turn_round(*piece);
  }
}

// Leads the piece that ends at one of two ends to the other one. The ends tell by their marks on which edge they are.
// `codes` is room to work in.
void lead(OUTLINE_SEGMENT& a, OUTLINE_SEGMENT& b, const EDGE_COURSES& courses, std::vector<u8>& codes) {
  constexpr f32 NARROW = 2;  // places between two strokes that may be one
  OUTLINE_SEGMENT &end = a.is_piece() ? b : a, &start = a.is_piece() ? a : b;
  if (!end.partner) return;
  const bool forward = start.mark;  // then a stroke begins where a piece starts, else it ends there
  const f32 gap = forward ? start.key - end.key : end.key - start.key;  // below 0: a stroke lies between them
  codes.clear();
  LINE_WAY way(courses, end.start, codes);
  if (end.mark != start.mark)
    way.go_across(end.mark, start.start, forward ? -1 : 1);
  else if (gap > NARROW)
    way.go_around(forward, start.start);
  else
    way.go_along(forward, start.start);
  end.partner->steps.append(codes);
  end.start = start.start;
}

// Where a straight connection runs across its own piece, parts of the outline lie inside out.
void add_closed(std::unique_ptr<POLY_STEP> outline, POLY_LIST& out) {
  outline->chops.delete_all();
  if (!poly_test_flag(*outline, POLY_INVALID))
    out.append_at_end(outline.release());
  else if (_polychop_check_fixcross.value)
    trace_again(*outline, out);
}

}  // namespace

bool close_segment_pairs(std::span<const EDGE_SEGMENT* const> edges, LINE_INK& ink, POLY_BASE* parent, POLY_LIST& out,
                         const EDGE_COURSES& courses) {
  constexpr i32 WIDEST_GAP = 16;  // steps without ink
  constexpr f64 MOST_BARE = 0.1;  // share of the whole way round: else it is a row of letters
  if (edges.empty()) return false;
  const I2COORD start = edges.front()->start;
  std::vector<u8> codes;
  i32 bare = 0;
  const EDGE_SEGMENT* last = edges.front();
  bool is_forward = true;  // the edge of the last one
  const auto lead_to = [&](I2COORD from, I2COORD point, bool goes_forward) {
    const std::size_t first = codes.size();
    LINE_WAY way(courses, from, codes);
    if (is_forward == goes_forward)
      way.go_along(is_forward, point);
    else
      way.go_across(is_forward, point, is_forward ? -1 : 1);
    is_forward = goes_forward;
    const i32 steps = ink.bare_steps(from, std::span(codes).subspan(first));
    bare += steps;
    return steps <= WIDEST_GAP;
  };
  for (const EDGE_SEGMENT* edge : edges) {
    if (edge != last && !lead_to(last->end, edge->start, is_forward && edge->line == last->line)) return false;
    append_outline_steps(*edge->outline, edge->start_index, edge->end_index - edge->start_index, codes);
    last = edge;
  }
  if (!lead_to(last->end, start, true)) return false;
  if (static_cast<f64>(bare) > MOST_BARE * static_cast<f64>(codes.size())) return false;
  auto line = std::make_unique<POLY_STEP>();
  outline_set_chain(*line, start, codes);
  POLY_LIST made;
  add_closed(std::move(line), made);
  for (POLY_BASE* piece : made) piece->parent = parent;
  const bool ok = !made.empty();
  out.append_list(made);
  return ok;
}

void segments_to_outlines(std::vector<LINE_STROKE> strokes, SEGMENT_LIST& ends, const SEGMENT_LIMITS& limits,
                          POLY_BASE* parent, POLY_LIST& out, const EDGE_COURSES& courses) {
  POLY_LIST made;
  for (const LINE_STROKE& stroke : strokes)
    for (OUTLINE_SEGMENT* end : {stroke.begin, stroke.end})
      if (end) end->mark = stroke.forward;
  std::vector<u8> codes;
  for (const auto& [a, b] : match_strokes(strokes, limits.reach).pairs) {
    lead(*a, *b, courses, codes);
    ends.unlink(a);
    ends.unlink(b);
    if (std::unique_ptr<POLY_STEP> outline = connect_segments(a, b)) add_closed(std::move(outline), made);
  }
  for (DLIST_ITERATOR<POLY_BASE> at(made); *at;) {
    const I2BOX& box = at->box;
    const bool is_speck =
        static_cast<f32>(box.width()) < limits.least_width && static_cast<f32>(box.height()) < limits.least_height;
    const bool on_page = box.x0 >= 0 && box.y0 >= 0 && box.x1 <= limits.page.x && box.y1 <= limits.page.y;
    at->parent = parent;
    if (is_speck || !on_page || at->area == 0)
      delete at.remove();
    else
      ++at;
  }
  out.append_list(made);
}

}  // namespace zenk
