#include "Core/ocrclass/rule_line_closing.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <span>
#include <utility>
#include <vector>

#include "Core/ocrclass/outline_drawing.h"
#include "Core/ocrclass/outline_nesting.h"
#include "host/image_ops.h"
#include "host/log.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

i32 dot(I2COORD a, I2COORD b) { return a.x * b.x + a.y * b.y; }

// A stroke that meets the line: where it begins and where it ends along it. One of the two is missing where the ink
// goes on beyond the line's end.
struct STROKE {
  OUTLINE_SEGMENT* begin;
  OUTLINE_SEGMENT* end;
  bool forward;  // on which edge

  f32 from() const { return begin ? begin->key : -std::numeric_limits<f32>::infinity(); }
  f32 to() const { return end ? end->key : std::numeric_limits<f32>::infinity(); }
  f32 width() const { return to() - from(); }
  // A ragged edge, no stroke: it stands out by no more than a pixel.
  bool is_flat() const {
    if (!begin || !end || begin->partner != end) return false;
    return static_cast<f32>((begin->is_piece() ? begin : end)->steps.size()) < std::abs(width()) + 4;
  }
};

// Appends the strokes of one edge. On the forward one an outline leaves the line where a stroke begins, on the other
// one it comes back there.
//
// Where the edge is ragged, or a stroke aslant, its ends may have changed places, and neighbours may overlap. An end
// without a begin near by is that of ink beyond the line's end, which its outline rounds from edge to edge.
void find_strokes(const SEGMENT_LIST& list, bool forward, std::vector<STROKE>& strokes) {
  constexpr f32 RAGGED = 5;
  std::vector<OUTLINE_SEGMENT*> ends;
  for (OUTLINE_SEGMENT* end : list) ends.push_back(end);
  std::size_t next = 0;
  for (std::size_t i = 0; i < ends.size(); ++i) {
    if (!ends[i]) continue;
    OUTLINE_SEGMENT* first = std::exchange(ends[i], nullptr);
    const bool begins = first->is_piece() == forward;
    next = std::max(next, i + 1);
    while (next < ends.size() && (!ends[next] || ends[next]->is_piece() == first->is_piece())) ++next;
    OUTLINE_SEGMENT* second = next < ends.size() ? ends[next] : nullptr;
    const bool goes_round = first->partner && first->partner->mark != first->mark;
    if (!begins && second && (goes_round || second->key - first->key > RAGGED)) second = nullptr;
    if (second) ends[next] = nullptr;
    strokes.push_back(begins ? STROKE{first, second, forward} : STROKE{second, first, forward});
  }
}

// How far a stroke may have moved along the line when it comes out on the other side: a slanted one moves by about the
// line's thickness.
f32 drift(const OUTLINE_SEGMENT& a, const OUTLINE_SEGMENT& b) {
  constexpr f32 LARGEST = 10;
  const I2COORD way = b.start - a.start;
  const f32 along = b.key - a.key;
  return std::min(std::sqrt(std::max(0.0f, static_cast<f32>(dot(way, way)) - along * along)), LARGEST);
}

f32 gap_between(const STROKE& a, const STROKE& b) { return std::max(a.from(), b.from()) - std::min(a.to(), b.to()); }

// Whether strokes that stand side by side on the two edges are one that crosses the line aslant.
bool crosses_aslant(const STROKE& a, const STROKE& b) {
  constexpr f32 MOST_WIDTHS = 3;
  return a.begin && a.end && b.begin && b.end && gap_between(a, b) <= drift(*a.begin, *b.begin) &&
         a.width() <= MOST_WIDTHS * b.width() && b.width() <= MOST_WIDTHS * a.width();
}

using CONNECTION = std::pair<OUTLINE_SEGMENT*, OUTLINE_SEGMENT*>;

// Strokes from both sides that meet across the line become one: their outer ends are connected through the line, the
// gaps between them along its edges. The strokes are sorted by where they begin.
void connect_group(std::span<const STROKE> group, f32 reach, std::vector<CONNECTION>& connections) {
  const STROKE *first[2] = {}, *last[2] = {};
  for (const STROKE& stroke : group) {
    if (!first[stroke.forward]) first[stroke.forward] = &stroke;
    last[stroke.forward] = &stroke;
  }
  const auto fit = [&](const OUTLINE_SEGMENT* a, const OUTLINE_SEGMENT* b) {
    return a && b ? std::abs(a->key - b->key) <= reach : a == b;
  };
  if (first[0] && first[1] && fit(first[0]->begin, first[1]->begin) && fit(last[0]->end, last[1]->end)) {
    if (first[0]->begin) connections.emplace_back(first[0]->begin, first[1]->begin);
    const STROKE* before[2] = {};
    for (const STROKE& stroke : group) {
      const STROKE*& previous = before[stroke.forward];
      if (previous && previous->end && stroke.begin) connections.emplace_back(previous->end, stroke.begin);
      previous = &stroke;
    }
    if (last[0]->end) connections.emplace_back(last[0]->end, last[1]->end);
  } else {
    for (const STROKE& stroke : group)
      if (stroke.begin && stroke.end) connections.emplace_back(stroke.begin, stroke.end);
  }
}

std::vector<CONNECTION> match_strokes(const SEGMENT_LIST& forward, const SEGMENT_LIST& backward, f32 reach) {
  for (OUTLINE_SEGMENT* end : forward) end->mark = true;
  for (OUTLINE_SEGMENT* end : backward) end->mark = false;
  std::vector<STROKE> strokes;
  find_strokes(forward, true, strokes);
  find_strokes(backward, false, strokes);
  std::stable_sort(strokes.begin(), strokes.end(),
                   [](const STROKE& a, const STROKE& b) { return a.from() < b.from(); });
  std::vector<CONNECTION> connections;
  std::vector<STROKE> group;
  const STROKE* latest[2] = {};  // of the group, on each edge
  for (std::size_t i = 0; i < strokes.size(); ++i) {
    const STROKE& stroke = strokes[i];
    if (stroke.is_flat()) {
      connections.emplace_back(stroke.begin, stroke.end);
      continue;
    }
    const STROKE* across = latest[!stroke.forward];
    const bool meets_next =
        i + 1 < strokes.size() && strokes[i + 1].forward != stroke.forward && gap_between(stroke, strokes[i + 1]) < 0;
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

// Where a straight connection runs across its own piece, parts of the outline lie inside out.
bool crosses_itself(const POLY_STEP& outline) {
  i32 turns = 0;  // quarter turns to the left, summed
  int before = outline.count > 0 ? step_code_at(outline, outline.count - 1) : 0;
  for_each_step(outline, [&](i32, i32, int code) { turns += ((code - before + 1) & 3) - 1, before = code; });
  return turns != (outline.area > 0 ? 4 : -4);
}

// Appends the outlines of the ink that the outline fills.
void trace_again(const POLY_STEP& outline, POLY_LIST& out) {
  PIXELS bitmap;
  if (!bitmap.allocate(outline.box.width(), outline.box.height(), 1, 300, 300)) return;
  outline_draw_into_pixels(outline, 0, 0, bitmap);
  pixels_parity_fill(bitmap);
  const ContourTree tree = ImageSegmentContour(bitmap, nullptr);
  std::vector<POLY_STEP*> traced;
  for (const Contour& contour : tree.contours) {
    auto* piece = new POLY_STEP;
    traced.push_back(piece);
    outline_from_contour(*piece, tree, contour);
    poly_shift(*piece, outline.box.top_left());
    if (contour.parent < 0)
      out.append_at_end(piece);
    else
      poly_add_child(*traced[static_cast<std::size_t>(contour.parent)], piece);
  }
}

// Hangs each outline below the smallest one that it lies in.
void nest(POLY_LIST& outlines) {
  std::vector<POLY_STEP*> order;
  for (POLY_BASE* node : outlines) order.push_back(as_outline(node));
  std::stable_sort(order.begin(), order.end(), [](const POLY_STEP* a, const POLY_STEP* b) {
    return a->box.x0 != b->box.x0 ? a->box.x0 < b->box.x0 : a->box.x1 > b->box.x1;
  });
  std::vector<POLY_STEP*> open;  // those that reach on to the right
  std::vector<std::pair<POLY_STEP*, POLY_STEP*>> inside;
  for (POLY_STEP* outline : order) {
    std::erase_if(open, [&](const POLY_STEP* other) { return other->box.x1 <= outline->box.x0; });
    POLY_STEP* container = nullptr;
    for (POLY_STEP* other : open)
      if (other->box.contains(outline->box) && (!container || std::abs(other->area) < std::abs(container->area)) &&
          std::abs(outline->area) < std::abs(other->area) && outline_inside_outline(*outline, *other))
        container = other;
    if (container) inside.emplace_back(outline, container);
    open.push_back(outline);
  }
  for (const auto& [outline, container] : inside) {
    outlines.unlink(outline);
    poly_add_child(*container, outline);
  }
}

}  // namespace

bool close_segment_pairs(SEGMENT_LIST& forward, SEGMENT_LIST& backward, const POLY_STEP& outline, POLY_LIST& out) {
  I2BOX area;
  for (const SEGMENT_LIST* list : {&forward, &backward})
    for (const OUTLINE_SEGMENT* end : *list) area |= end->start;
  LINE_INK ink(outline, area);
  bool ok = true;
  std::unique_ptr<POLY_STEP> line;
  const auto connect = [&](SEGMENT_LIST& list_a, OUTLINE_SEGMENT* a, SEGMENT_LIST& list_b, OUTLINE_SEGMENT* b) {
    ok = ok && a && b && a != b && a->is_piece() != b->is_piece();
    if (!ok) return;
    list_a.unlink(a);
    list_b.unlink(b);
    line = connect_segments(&ink, a, b, ok);
  };
  connect(forward, forward.front(), backward, backward.front());
  for (SEGMENT_LIST* list : {&forward, &backward})
    while (ok && list->size() > 1) connect(*list, list->front(), *list, list->get_next(list->front()));
  connect(forward, forward.back(), backward, backward.back());
  forward.delete_all();
  backward.delete_all();
  if (line) {
    line->chops.delete_all();
    line->parent = outline.parent;
    out.append_at_end(line.release());
  }
  return ok;
}

void segments_to_outlines(SEGMENT_LIST& forward, SEGMENT_LIST& backward, const SEGMENT_LIMITS& limits,
                          POLY_BASE* parent, POLY_LIST& out) {
  const std::vector<CONNECTION> connections = match_strokes(forward, backward, limits.reach);
  for (SEGMENT_LIST* list : {&forward, &backward})
    for (OUTLINE_SEGMENT* end : *list) end->mark = true;
  for (const auto& [a, b] : connections) a->mark = b->mark = false;
  for (SEGMENT_LIST* list : {&forward, &backward})
    while (OUTLINE_SEGMENT* end = list->pop_front()) {
      if (!end->mark) continue;
      ZENK_LOG(LOG_PAGE_PARSE, 2, "nothing to connect the outline to at (%d,%d)", end->start.x, end->start.y);
      delete end;
    }

  bool ok = true;
  POLY_LIST made;
  for (const auto& [a, b] : connections)
    if (std::unique_ptr<POLY_STEP> outline = connect_segments(nullptr, a, b, ok)) {
      outline->chops.delete_all();
      if (crosses_itself(*outline) && _polychop_check_fixcross.value)
        trace_again(*outline, made);
      else if (!poly_test_flag(*outline, POLY_INVALID))
        made.append_at_end(outline.release());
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
  nest(made);
  out.append_list(made);
}

}  // namespace zenk
