#include "Core/ocrclass/rule_edges/line_cutting.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <span>
#include <utility>
#include <vector>

#include "Core/ocrclass/rule_edges/line_pair_passes.h"
#include "Core/ocrclass/rule_edges/rule_line_closing.h"

namespace zenk {

namespace {

F4COORD middle(F4COORD a, F4COORD b) { return (a + b) * 0.5; }

// A segment of a line, and the ends of outline where the rest comes to it and leaves it. Null: nothing lies between it
// and the segment before or behind it on its outline.
struct CUT_SEGMENT {
  const EDGE_SEGMENT* edge;
  OUTLINE_SEGMENT *arrives = nullptr, *leaves = nullptr;
};

// Whether the outline only rounds the end of a line between two segments, or a dent in it. That belongs to the line.
bool rounds_line_end(const EDGE_SEGMENT& segment, const EDGE_SEGMENT& next, i32 steps, bool inverse) {
  constexpr i32 ROUND = 4;  // steps besides those from edge to edge
  const LINE_SEGMENT& line = *segment.line;
  if (next.line != &line && next.line != line.partner) return false;
  if (steps <= 0) return true;
  const i32 thickness = static_cast<i32>(std::ceil(std::abs(line.offset - line.partner->offset)));
  if (next.line == &line || steps > thickness + ROUND) return false;
  const int outwards = (line.direction + (inverse ? 1 : 3)) & 3;
  OUTLINE_WALKER at = segment_end(segment);
  for (; steps > 0; --steps, at.next())
    if (at.code() == outwards) return false;
  return true;
}

// Cuts off the way between two segments that follow each other on an outline. Where one line goes over into another one
// there may be none; then a single step stands for it, so that both lines have an end there.
void stretch_between_segments(CUT_SEGMENT& segment, CUT_SEGMENT& next, i32 steps, bool inverse, SEGMENT_LIST& ends) {
  if (rounds_line_end(*segment.edge, *next.edge, steps, inverse)) return;
  OUTLINE_WALKER from = segment_end(*segment.edge);
  if (steps <= 0) {
    from = segment_start(*next.edge);
    from.previous();
  }
  segment.leaves =
      make_segment_pair(*next.edge->outline, {from.index, {static_cast<i16>(from.x), static_cast<i16>(from.y)}, 0},
                        {next.edge->start_index, next.edge->start, 0}, ends, ends);
  next.arrives = segment.leaves->partner;
}

// The strokes of both edges of a line with these segments. `d` is the direction of the forward edge.
std::vector<LINE_STROKE> strokes_between(std::span<CUT_SEGMENT> segments, DIRECTION d) {
  std::ranges::stable_sort(segments, {}, [d](const CUT_SEGMENT& s) {
    const bool forward = s.edge->line->direction == d;
    return std::pair(!forward, place_along(forward ? s.edge->start : s.edge->end, d));
  });
  std::vector<LINE_STROKE> strokes;
  for (std::size_t i = 0; i < segments.size(); ++i) {
    const bool forward = segments[i].edge->line->direction == d;
    const bool starts = i == 0 || segments[i - 1].edge->line != segments[i].edge->line;
    if (starts) strokes.push_back({nullptr, nullptr, forward});
    strokes.back().end = forward ? segments[i].arrives : segments[i].leaves;
    strokes.push_back({forward ? segments[i].leaves : segments[i].arrives, nullptr, forward});
  }
  return strokes;
}

EDGE_COURSES courses_of(const LINE_SEGMENT& line, const LINE_SEGMENT& partner) {
  if (line.course.rows.empty() || partner.course.rows.empty()) return {};
  return {&partner.course, &line.course};
}

}  // namespace

bool repair_underline(LINE_INK& ink, POLY_BASE* parent, LINE_SEGMENT& line, LINE_SEGMENT& partner, POLY_LIST& pieces) {
  std::vector<const EDGE_SEGMENT*> edges;
  for (const LINE_SEGMENT* edge : {&line, &partner}) {
    const DIRECTION d = edge->direction;
    const auto first = static_cast<std::ptrdiff_t>(edges.size());
    for (const EDGE_SEGMENT& segment : line.segments)
      if (segment.line == edge && place_along(segment.start, d) < place_along(segment.end, d))
        edges.push_back(&segment);
    if (std::ssize(edges) == first) return false;
    std::stable_sort(edges.begin() + first, edges.end(), [d](const EDGE_SEGMENT* a, const EDGE_SEGMENT* b) {
      return place_along(a->start, d) < place_along(b->start, d);
    });
  }
  return close_segment_pairs(edges, ink, parent, pieces, courses_of(line, partner));
}

std::unique_ptr<ZONE_PART> make_line_outlines(const LINE_WORK_RECORD& work, const LINE_SEGMENT& line,
                                              const LINE_SEGMENT& partner, POLY_LIST& pieces) {
  constexpr f64 STEEPEST = 0.045;  // pages may be turned by two degrees, and short lines tell that badly
  const F4COORD from = middle(line.fitted_start, partner.fitted_end),
                to = middle(line.fitted_end, partner.fitted_start);
  const F4COORD way = to - from;
  const f64 length = std::sqrt(dot(way, way));
  if (pieces.empty() || length == 0) return nullptr;

  // The mean distance of each edge from the middle line.
  f64 distances[2] = {}, weights[2] = {};
  for (const EDGE_SEGMENT& segment : line.segments) {
    const F4COORD a = segment.fitted_start - from, b = segment.fitted_end - from;
    const f64 extent = std::abs(dot(way, b) - dot(way, a)), weight = extent > 0 ? extent : length;
    const bool is_partner = segment.line == &partner;
    distances[is_partner] += cross(middle(a, b), way) / length * weight;
    weights[is_partner] += weight;
  }
  if (weights[0] == 0 || weights[1] == 0) return nullptr;
  const f64 thickness = std::abs(distances[0] / weights[0] - distances[1] / weights[1]);
  const bool is_vertical = std::abs(way.x) <= std::abs(way.y);
  const f64 slope = is_vertical ? way.x / way.y : way.y / way.x;
  if (thickness > work.thickest_line || std::abs(slope) > STEEPEST) return nullptr;

  auto record = std::make_unique<ZONE_PART>();
  record->p1 = from;
  record->p2 = to;
  if (is_vertical ? from.y > to.y : from.x > to.x) std::swap(record->p1, record->p2);
  record->thickness = static_cast<f32>(thickness);
  record->length = static_cast<f32>(length);
  record->kind = is_vertical ? PART_VERTICAL : PART_HORIZONTAL;
  for (POLY_BASE* piece : pieces) {
    record->box |= piece->box;
    record->outlines.push_back(as_outline(piece));
    poly_set_shape_class(*piece, static_cast<int>(record->kind));
    poly_set_flag(*piece, POLY_PART_OF_LINE);
  }
  return record;
}

void extract_non_ul_outlines(const LINE_WORK_RECORD& work, LINE_LIST& lines, POLY_STEP& outline, POLY_LIST& dead,
                             POLY_LIST& characters) {
  if (lines.empty()) return;
  const DIRECTION d = lines.front()->direction;
  const bool inverse = poly_test_flag(outline, POLY_INVERSE);
  std::vector<CUT_SEGMENT> segments;
  for (const LINE_SEGMENT* line : lines)
    for (const EDGE_SEGMENT& segment : line->segments) segments.push_back({&segment});
  std::vector<CUT_SEGMENT*> order;  // by outline, along each chain
  for (CUT_SEGMENT& segment : segments) order.push_back(&segment);
  std::ranges::stable_sort(
      order, {}, [](const CUT_SEGMENT* s) { return std::pair(s->edge->outline_number, s->edge->start_index); });

  SEGMENT_LIST ends;
  bool touches_outline = false;
  for (std::size_t first = 0, end = 0; first < order.size(); first = end) {
    POLY_STEP& part = *order[first]->edge->outline;
    while (end < order.size() && order[end]->edge->outline == &part) ++end;
    if (&part == &outline) {
      touches_outline = true;
    } else {
      outline.children.unlink(&part);
      dead.append_at_end(&part);
    }
    for (std::size_t i = first; i < end; ++i) {
      CUT_SEGMENT &segment = *order[i], &next = *order[i + 1 == end ? first : i + 1];
      const i32 steps = next.edge->start_index + (i + 1 == end ? part.count : 0) - segment.edge->end_index;
      stretch_between_segments(segment, next, steps, inverse, ends);
    }
  }

  for (OUTLINE_SEGMENT* end : ends) end->key = static_cast<f32>(place_along(end->start, d));
  SEGMENT_LIMITS limits;
  limits.reach = static_cast<f32>(work_image_resolution(work)) / 15;
  limits.page = {clamp_i16(work.image.x_size()), clamp_i16(work.image.y_size())};
  auto next = segments.begin();
  for (const LINE_SEGMENT* line : lines) {
    const auto end = next + static_cast<std::ptrdiff_t>(line->segments.size());
    segments_to_outlines(strokes_between({next, end}, d), ends, limits, outline.parent, characters,
                         courses_of(*line, *line->partner));
    next = end;
  }
  if (!touches_outline) {
    auto* copy = new POLY_STEP;
    outline_assign(*copy, outline);
    copy->shape_class = outline.shape_class;
    characters.push_front(copy);
  }
}

}  // namespace zenk
