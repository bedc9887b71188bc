// A sweep down the page. Where a box starts or ends, the columns that become covered or free are found, and only the
// spans that they touch are looked at. Between two such rows each span of the union has a front on either side: the two
// open ends of partial outlines, which are closed as soon as both ends meet.
//
// Partial outlines stand on the sweep row like nested brackets. The gaps between their fronts form faces: two gaps
// belong to one face when no partial outline parts them above the row. A closed outline hangs below whatever bounds its
// face at that moment, also when that is a bay that opens later on.
#include "Core/ocrclass/regions/rectangle_union.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "host/base/merging_sets.h"

namespace zenk {

namespace {

struct RANGE {
  i32 from, to;
};

// --- Which columns are covered ---

// How many boxes cover each stretch between two neighbouring x values; a tree over the stretches.
class COVERAGE {
 public:
  explicit COVERAGE(std::vector<i32> columns) : columns_(std::move(columns)), nodes_(4 * columns_.size()) {}

  // Each appends the stretches that get their first box, or lose their last one.
  void union_add_edges(i32 left, i32 right, std::vector<RANGE>& changed) { change(1, left, right, changed); }
  void union_remove_edges(i32 left, i32 right, std::vector<RANGE>& changed) { change(-1, left, right, changed); }

 private:
  enum STATE : u8 { FREE, PARTLY, COVERED };
  struct NODE {
    i32 boxes = 0;  // that cover the whole node, but not its parent
    STATE state = FREE;
  };

  void change(i32 by, i32 left, i32 right, std::vector<RANGE>& changed) {
    const auto index = [this](i32 x) {
      return static_cast<std::size_t>(std::ranges::lower_bound(columns_, x) - columns_.begin());
    };
    change(1, {0, columns_.size() - 1}, {index(left), index(right)}, by, false, changed);
  }

  struct STRETCH {
    std::size_t begin, end;  // columns
    std::size_t middle() const { return (begin + end) / 2; }
  };
  void change(std::size_t node, STRETCH here, STRETCH box, i32 by, bool hidden, std::vector<RANGE>& changed) {
    if (box.end <= here.begin || here.end <= box.begin) return;
    NODE& n = nodes_[node];
    if (box.begin <= here.begin && here.end <= box.end) {
      n.boxes += by;
      const bool first_or_last = n.boxes == (by > 0 ? 1 : 0);
      if (first_or_last) {
        set_state(node, here);
        if (!hidden) append_free(node, here, changed);
      }
      return;
    }
    hidden |= n.boxes > 0;
    change(2 * node, {here.begin, here.middle()}, box, by, hidden, changed);
    change(2 * node + 1, {here.middle(), here.end}, box, by, hidden, changed);
    set_state(node, here);
  }
  STATE state_below(std::size_t node, STRETCH here) const {
    if (here.end - here.begin == 1) return FREE;
    const STATE a = nodes_[2 * node].state, b = nodes_[2 * node + 1].state;
    return a == b ? a : PARTLY;
  }
  void set_state(std::size_t node, STRETCH here) {
    nodes_[node].state = nodes_[node].boxes > 0 ? COVERED : state_below(node, here);
  }
  // What nothing below the node covers.
  void append_free(std::size_t node, STRETCH here, std::vector<RANGE>& ranges) const {
    const STATE state = state_below(node, here);
    if (state == COVERED) return;
    if (state == FREE) {
      const i32 from = columns_[here.begin], to = columns_[here.end];
      if (!ranges.empty() && ranges.back().to == from)
        ranges.back().to = to;
      else
        ranges.push_back({from, to});
      return;
    }
    const auto below = [&](std::size_t child, STRETCH part) {
      if (nodes_[child].boxes == 0) append_free(child, part, ranges);
    };
    below(2 * node, {here.begin, here.middle()});
    below(2 * node + 1, {here.middle(), here.end});
  }

  std::vector<i32> columns_;
  std::vector<NODE> nodes_;
};

// --- Outlines ---

constexpr i32 NONE = -1;

// A corner of a partial outline, in a chain from one open end to the other.
struct UNION_POINT {
  i32 x, y;
  i32 next = NONE;
};

// An open end of a partial outline: a side of a span. The chain hangs on the end that is a right side.
struct UNION_FRONT {
  i32 x;
  i32 partner;                    // the other end
  i32 outline;                    // one of a set: parts that met are merged
  i32 face;                       // of the gap on its right
  i32 first = NONE, last = NONE;  // points of the chain
  i32 before = NONE, after = NONE;
};

class OUTLINE_BUILDER {
 public:
  // Front 0 stands left of all others.
  OUTLINE_BUILDER() { fronts_.push_back({.x = -2147483647, .partner = 0, .outline = NONE, .face = new_face(NONE)}); }

  // Leads the fronts between `before` and `end` from the spans that they bound above row `y` to those below it.
  void pass_row(i32 y, i32 before, i32 end, std::span<const RANGE> spans);
  POLY_LIST take_outlines();

  i32 x(i32 front) const { return at(front).x; }
  i32 after(i32 front) const { return at(front).after; }

 private:
  struct CLOSED {
    std::unique_ptr<POLY_REGN> region;
    i32 outline;
    i32 around;  // the outline that bounds its face
  };

  UNION_FRONT& at(i32 front) { return fronts_[front]; }
  const UNION_FRONT& at(i32 front) const { return fronts_[front]; }
  UNION_POINT& point(i32 i) { return points_[i]; }
  i32& bounds_of(i32 face) { return face_bounds_[faces_.find(face)]; }
  i32 new_face(i32 outline) {
    face_bounds_.push_back(outline);
    return faces_.add();
  }

  void add_first(i32 front, i32 x, i32 y);
  void add_chain(i32 front, i32 first, i32 last);
  i32 open(i32 before, i32 left, i32 right);
  void union_open_span(i32 before, const RANGE& span, i32 y);
  i32 union_open_gap(i32 before, const RANGE& gap, i32 y);
  void union_extend_tail(i32 front, i32 x, i32 y);
  void union_extend_head(i32 front, i32 x, i32 y);
  void union_close_span(i32 left, i32 y);
  void union_close_gap(i32 left, i32 y);
  void close(i32 left, i32 right, i32 holder, i32 y);
  void finish(i32 holder, bool is_hole, i32 around);

  std::vector<UNION_POINT> points_;
  std::vector<UNION_FRONT> fronts_;
  MERGING_SETS outlines_, faces_;
  std::vector<i32> face_bounds_;  // the outline around each face, NONE outside of all
  std::vector<CLOSED> closed_;    // in the order in which they were
};

void OUTLINE_BUILDER::add_first(i32 front, i32 x, i32 y) {
  UNION_FRONT& f = at(front);
  points_.push_back({x, y, f.first});
  f.first = static_cast<i32>(points_.size()) - 1;
  if (f.last == NONE) f.last = f.first;
}

void OUTLINE_BUILDER::add_chain(i32 front, i32 first, i32 last) {
  UNION_FRONT& f = at(front);
  point(f.last).next = first;
  f.last = last;
}

// Two new fronts behind `before`, partners of each other. The left one.
i32 OUTLINE_BUILDER::open(i32 before, i32 left, i32 right) {
  const auto a = static_cast<i32>(fronts_.size()), b = a + 1;
  const i32 outline = outlines_.add(), after = at(before).after, face = at(before).face;
  fronts_.push_back({left, b, outline, new_face(outline), NONE, NONE, before, b});
  fronts_.push_back({right, a, outline, face, NONE, NONE, a, after});
  at(before).after = a;
  if (after != NONE) at(after).before = b;
  return a;
}

void OUTLINE_BUILDER::union_open_span(i32 before, const RANGE& span, i32 y) {
  const i32 holder = after(open(before, span.from, span.to));
  add_first(holder, span.from, y);
  add_first(holder, span.to, y);
}

// Parts a span. The left side of its second part.
i32 OUTLINE_BUILDER::union_open_gap(i32 before, const RANGE& gap, i32 y) {
  const i32 holder = open(before, gap.from, gap.to);
  add_first(holder, gap.to, y);
  add_first(holder, gap.from, y);
  return after(holder);
}

// Moves a left side to another column.
void OUTLINE_BUILDER::union_extend_tail(i32 front, i32 x, i32 y) {
  const i32 old_x = std::exchange(at(front).x, x);
  if (old_x == x) return;
  const auto first = static_cast<i32>(points_.size());
  points_.push_back({old_x, y, first + 1});
  points_.push_back({x, y});
  add_chain(at(front).partner, first, first + 1);
}

// Moves a right side to another column.
void OUTLINE_BUILDER::union_extend_head(i32 front, i32 x, i32 y) {
  const i32 old_x = std::exchange(at(front).x, x);
  if (old_x == x) return;
  add_first(front, old_x, y);
  add_first(front, x, y);
}

void OUTLINE_BUILDER::union_close_span(i32 left, i32 y) { close(left, after(left), after(left), y); }
void OUTLINE_BUILDER::union_close_gap(i32 left, i32 y) { close(left, after(left), left, y); }

// Lets two neighbouring fronts meet. `holder` is the right side of a span among them.
void OUTLINE_BUILDER::close(i32 left, i32 right, i32 holder, i32 y) {
  const i32 other = holder == left ? right : left;
  add_first(holder, x(holder), y);
  add_first(holder, x(other), y);
  const i32 before = at(left).before, after = at(right).after;
  at(before).after = after;
  if (after != NONE) at(after).before = before;

  const i32 face_before = at(before).face, face_after = at(right).face;
  if (at(left).partner == right) {
    finish(holder, holder == left, bounds_of(face_before));
    return;
  }
  const i32 partner = at(other).partner, holder_partner = at(holder).partner;
  add_chain(partner, at(holder).first, at(holder).last);
  at(partner).partner = holder_partner;
  at(holder_partner).partner = partner;

  // The gaps on both sides become one. When the two outlines stand one inside the other, one of the gaps lies outside
  // of both, and what bounds that one bounds the new gap.
  const auto lies_inside = [this](i32 face, i32 front) {
    const i32 around = bounds_of(face);
    return around != NONE && outlines_.find(around) == outlines_.find(at(front).outline);
  };
  const i32 bounds = lies_inside(face_before, left) ? bounds_of(face_after) : bounds_of(face_before);
  outlines_.merge(at(left).outline, at(right).outline);
  faces_.merge(face_before, face_after);
  bounds_of(face_before) = bounds;
}

// Counter-clockwise, holes as well, from the row in which it was closed.
void OUTLINE_BUILDER::finish(i32 holder, bool is_hole, i32 around) {
  std::vector<I2COORD> corners;
  for (i32 i = at(holder).first; i != NONE; i = point(i).next)
    corners.push_back({static_cast<i16>(point(i).x), static_cast<i16>(point(i).y)});
  if (is_hole) std::reverse(corners.begin() + 1, corners.end());
  std::vector<I2COORD> vectors(corners.size());
  for (std::size_t i = 0; i < corners.size(); ++i) vectors[i] = corners[(i + 1) % corners.size()] - corners[i];
  auto region = std::make_unique<POLY_REGN>();
  vect_set_points(*region, corners.front(), std::move(vectors));
  closed_.push_back({std::move(region), at(holder).outline, around});
}

// Two cursors go from left to right, one over the old spans and one over the new ones, and stay on a span as long as
// it meets further ones of the other kind. Where a new span only touches an old one at a corner, this decides whether
// the outline goes on through it.
void OUTLINE_BUILDER::pass_row(i32 y, i32 before, i32 end, std::span<const RANGE> spans) {
  i32 last_old_right = -2147483647, last_new_right = -2147483647;
  i32 left = after(before);
  for (auto span = spans.begin(); left != end || span != spans.end();) {
    const i32 right = left != end ? after(left) : NONE;
    if (span == spans.end() || (left != end && x(left) <= span->from && x(right) < span->from)) {
      last_old_right = x(right);
      const i32 next = after(right);
      union_close_span(left, y);
      left = next;
      continue;
    }
    if (left == end || (x(left) > span->from && span->to < x(left))) {
      last_new_right = span->to;
      union_open_span(before, *span++, y);
      before = after(after(before));
      continue;
    }

    if (span->from > x(left) && x(left) <= last_new_right) {
      left = union_open_gap(left, {last_new_right, span->from}, y);
    } else if (span->from <= x(left) && span->from <= last_old_right) {
      const i32 side_before = at(before).before;
      union_close_gap(before, y);
      left = side_before;
    } else {
      union_extend_tail(left, span->from, y);
    }

    if (x(right) <= span->to) {
      last_old_right = x(right);
      left = after(right);
      before = right;
      if (left != end && span->to > x(left)) continue;
      union_extend_head(right, span->to, y);
      ++span;
    } else {
      last_new_right = span->to;
      const i32 reached = span->to;
      ++span;
      before = at(left).before;
      if (span != spans.end() && x(right) >= span->from) continue;
      union_extend_head(right, reached, y);
      before = right;
      left = after(right);
    }
  }
}

POLY_LIST OUTLINE_BUILDER::take_outlines() {
  std::vector<POLY_REGN*> regions(fronts_.size());  // by outline
  for (const CLOSED& c : closed_) regions[outlines_.find(c.outline)] = c.region.get();
  POLY_LIST outermost;
  for (CLOSED& c : closed_) {  // what lies inside was closed first, so no box grows twice
    if (c.around == NONE)
      outermost.push_front(c.region.release());
    else
      poly_add_child(*regions[outlines_.find(c.around)], c.region.release());
  }
  return outermost;
}

// --- Rows ---

// The spans of the union by their left ends, as the sweep goes down.
class SWEEP {
 public:
  // `changed`: the columns that become covered or free in the row, in any order.
  void pass_row(i32 y, std::vector<RANGE>& changed) {
    std::ranges::sort(changed, {}, &RANGE::from);
    for (std::size_t i = 0; i < changed.size();) i = pass_stretch(y, changed, i);
  }
  POLY_LIST take_outlines() { return builder_.take_outlines(); }

 private:
  // Takes changes from number i on, as far as they hang together with each other and with the old spans that they
  // touch. The number of the next one.
  std::size_t pass_stretch(i32 y, std::span<const RANGE> changed, std::size_t i) {
    auto first = spans_.upper_bound(changed[i].from);
    if (first != spans_.begin() && right_of(*std::prev(first)) >= changed[i].from) --first;
    auto end = first;
    i32 reached = changed[i].to;
    ends_.clear();
    const auto take = [&](i32 from, i32 to) {
      ends_.push_back(from);
      ends_.push_back(to);
      reached = std::max(reached, to);
    };
    while (true) {
      if (i < changed.size() && changed[i].from <= reached)
        take(changed[i].from, changed[i].to), ++i;
      else if (end != spans_.end() && end->first <= reached)
        take(end->first, right_of(*end)), ++end;
      else
        break;
    }

    // What was covered and did not change, or was free and did: an end that counts twice is none.
    std::ranges::sort(ends_);
    new_spans_.clear();
    bool covered = false;
    for (std::size_t k = 0; k < ends_.size(); ++k) {
      if (k + 1 < ends_.size() && ends_[k] == ends_[k + 1]) {
        ++k;
        continue;
      }
      if (covered)
        new_spans_.back().to = ends_[k];
      else
        new_spans_.push_back({ends_[k], ends_[k]});
      covered = !covered;
    }

    const i32 front_before = first == spans_.begin() ? 0 : builder_.after(std::prev(first)->second);
    const i32 front_behind = end == spans_.end() ? NONE : end->second;
    spans_.erase(first, end);
    builder_.pass_row(y, front_before, front_behind, new_spans_);
    for (i32 left = builder_.after(front_before); left != front_behind; left = builder_.after(builder_.after(left)))
      spans_.emplace(builder_.x(left), left);
    return i;
  }
  i32 right_of(const std::pair<const i32, i32>& span) const { return builder_.x(builder_.after(span.second)); }

  OUTLINE_BUILDER builder_;
  std::map<i32, i32> spans_;  // left end -> the front there
  std::vector<i32> ends_;
  std::vector<RANGE> new_spans_;
};

}  // namespace

POLY_LIST rect_union_outlines(std::span<const I2BOX> boxes) {
  struct UNION_EVENT {
    i32 y;
    bool ends;  // starts come first: a row may hand its columns from box to box
    i32 left, right;
  };
  std::vector<UNION_EVENT> events;
  std::vector<i32> columns;
  for (const I2BOX& box : boxes) {
    if (box.is_empty()) continue;
    events.push_back({box.y0, false, box.x0, box.x1});
    events.push_back({box.y1, true, box.x0, box.x1});
    columns.push_back(box.x0);
    columns.push_back(box.x1);
  }
  if (events.empty()) return {};
  std::ranges::sort(events, {}, [](const UNION_EVENT& e) { return std::pair(e.y, e.ends); });
  std::ranges::sort(columns);
  columns.erase(std::ranges::unique(columns).begin(), columns.end());

  COVERAGE coverage(std::move(columns));
  SWEEP sweep;
  std::vector<RANGE> changed;
  for (auto event = events.begin(); event != events.end();) {
    const i32 y = event->y;
    changed.clear();
    for (; event != events.end() && event->y == y; ++event) {
      if (event->ends)
        coverage.union_remove_edges(event->left, event->right, changed);
      else
        coverage.union_add_edges(event->left, event->right, changed);
    }
    sweep.pass_row(y, changed);
  }
  return sweep.take_outlines();
}

}  // namespace zenk
