/*
 * Finds rows of cuts that run side by side through one level stroke and reduces each row to at
 * most two cuts. A row is found by walking the outline's points; then a column is chosen from the
 * stroke's place between the text rows or from a neighbouring row, and BRIDGE_CUT picks the best
 * cut there or enters a new pair. What it picks is flagged PREFERRED, and the other points of the
 * row are flagged DROPPED and AVOIDED. New points have no proper box, so boxes and overhangs are
 * measured again at the end.
 */
#include <algorithm>
#include <cstdlib>
#include <limits>
#include <memory>
#include <optional>

#include "Engine/chop/chop_passes.h"

namespace zenk {

namespace {

constexpr i32 MARGIN = 3;  // pixels beside the wanted column in which a shorter cut is taken instead

// Cuts through one level stroke, side by side: the first and the last of them.
struct PARALLEL_CUTS {
  CHOP_PT* first = nullptr;
  CHOP_PT* last = nullptr;
  bool wrapped = false;  // the search has passed the end of the list
};

i64 length2(const CHOP_PT& a, const CHOP_PT& b) {
  const i64 dx = b.position.x - a.position.x, dy = b.position.y - a.position.y;
  return dx * dx + dy * dy;
}
// The index starts again where the outline closes: with a count of 100, from 95 to 5 is 10 steps.
i32 steps_between(const CHOP_PT& from, const CHOP_PT& to) {
  const i32 steps = to.index - from.index;
  return steps < 0 ? steps + from.outline->count : steps;
}
i32 left_end(const CHOP_PT& chop) { return std::min(chop.position.x, chop.partner->position.x); }
i32 right_end(const CHOP_PT& chop) { return std::max(chop.position.x, chop.partner->position.x); }

// Whether the cut from d continues the row whose last one starts at r: of like length, and as far on as the outlines
// are long between them, above and below.
bool continues_row(const CHOP_PT& first, const CHOP_PT& r, const CHOP_PT& d) {
  // Lengths are compared squared, so LENGTH_RATIO 3 allows about 1.7 times the length. A spacing
  // of 10 fits values up to 15.5. The lower side runs right and the upper side left, so steps go
  // from r to d below, but from q to back above.
  constexpr f32 LENGTH_RATIO = 3, SPACING_RATIO = 1.35f, SPACING = 2;
  const CHOP_PT &q = *d.partner, &back = *r.partner;
  if (d.direction != -1 || q.outline != first.partner->outline) return false;
  const auto l = static_cast<f32>(length2(first, *first.partner)), m = static_cast<f32>(length2(d, q));
  const auto below = static_cast<f32>(d.position.x - r.position.x);
  const auto above = static_cast<f32>(q.position.x - back.position.x);
  const auto fits = [](f32 value, f32 other) { return value <= SPACING_RATIO * other + SPACING; };
  return below >= 1 && m <= LENGTH_RATIO * (l + 3) && l <= LENGTH_RATIO * (m + 3) && fits(below, above) &&
         fits(above, below) && fits(static_cast<f32>(steps_between(r, d)), below) &&
         fits(static_cast<f32>(steps_between(q, back)), above);
}

std::optional<PARALLEL_CUTS> find_parallel_cuts(const CHOP_JOB& job, CHOP_PT* from) {
  constexpr f32 FLATTEST = 0.4f;
  constexpr i32 LEAST_SPACING = 2;
  const DLIST<CHOP_PT>& list = job.outline.chops;
  PARALLEL_CUTS row;
  CHOP_PT* at = from;
  do {
    CHOP_PT* first = at;
    at = next_on_rim(*at);
    bool wraps = at == list.front();
    if (first->direction == -1 && is_paired(*first) && first->partner->outline == &job.outline &&
        static_cast<f32>(first->position.y - first->partner->position.y) <
            FLATTEST * static_cast<f32>(job.scale.unit)) {
      CHOP_PT* last = first;
      for (CHOP_PT* d = at; d != first; d = next_on_rim(*d)) {
        if (is_paired(*d)) {
          if (!continues_row(*first, *last, *d)) break;
          last = d;
        }
        wraps |= d == list.back();
      }
      // A row must be at least 3 pixels wide on both sides, which also rules out a single cut.
      if (last->position.x - first->position.x > LEAST_SPACING &&
          last->partner->position.x - first->partner->position.x > LEAST_SPACING)
        return PARALLEL_CUTS{first, last, row.wrapped || wraps};
    }
    row.wrapped |= at == list.front();
  } while (at != from);
  return {};
}

// The rows that the outline covers from one point on to another.
I2BOX box_between(const CHOP_PT& from, const CHOP_PT& to) {
  // Each point's box stands for the stretch up to the next point, so that of `to` is left out. The
  // walk ends after one round should `to` lie on another outline.
  I2BOX box(from.position, to.position);
  for (const CHOP_PT* at = &from; at != &to; at = next_on_rim(*at)) {
    box |= at->box;
    if (next_on_rim(*at) == &from) break;
  }
  return box;
}

struct COLUMN {
  i32 x;
  i32 left = 0, right = 0;  // how far beside it a shorter cut may lie
};

// Cuts one row of parallel cuts once.
class BRIDGE_CUT {
 public:
  // right_ is never left of left_, since std::clamp needs ordered bounds.
  BRIDGE_CUT(const CHOP_JOB& job, const PARALLEL_CUTS& row)
      : job_(job),
        first_(*row.first),
        last_(*row.last),
        first_above_(*row.first->partner),
        last_above_(*row.last->partner),
        left_(left_end(first_)),
        right_(std::max(left_, right_end(last_))) {}

  // Takes the shortest cut that crosses the column or, failing that, the places for a new pair. A
  // cut within the margins wins over it only if it is shorter even with its overhangs added to its
  // height. Against a length of 25 (5 squared), one with dx 1, height 3 and overhangs of 1 in all
  // gives 16 + 1 = 17 and wins; overhangs of 2 give 26 and it loses.
  void cut(COLUMN column) {
    column.x = std::clamp(column.x, left_, right_);
    CHOP_PT* best = nullptr;
    i64 length = std::numeric_limits<i64>::max();
    visit_cuts([&](CHOP_PT& chop) {
      if (left_end(chop) > column.x || right_end(chop) < column.x || length2(chop, *chop.partner) >= length) return;
      best = &chop;
      length = length2(chop, *chop.partner);
    });
    std::optional<NEW_PAIR> pair;
    if (!best && (pair = pair_at(column.x))) {
      const i64 dx = pair->upper.at.x - pair->lower.at.x, dy = pair->upper.at.y - pair->lower.at.y;
      length = dx * dx + dy * dy;
    }
    visit_cuts([&](CHOP_PT& chop) {
      if (right_end(chop) < column.x - column.left || left_end(chop) > column.x + column.right) return;
      const i64 dx = chop.partner->position.x - chop.position.x;
      const i64 dy = std::abs(chop.partner->position.y - chop.position.y) + static_cast<i64>(chop.next_cost) +
                     chop.partner->next_cost;
      if (dy * dy + dx * dx >= length) return;
      best = &chop;
      length = dy * dy + dx * dx;
    });
    if (best)
      prefer(*best, *best->partner);
    else if (pair)
      prefer(enter(pair->lower, -1), enter(pair->upper, 1));
  }
  // Everything else in the row gives way.
  void avoid_others() {
    // The outline runs back above the stroke, so there the walk goes from the last cut's partner
    // to the first's.
    for (const auto& [from, to] : {std::pair(&first_, &last_), {&last_above_, &first_above_}}) {
      for (CHOP_PT* at = from;; at = next_on_rim(*at)) {
        if (!chop_pt_test_flag(*at, CHOP_PT::PREFERRED)) chop_pt_set_flag(*at, CHOP_PT::DROPPED | CHOP_PT::AVOIDED);
        if (at == to) break;
      }
    }
  }

 private:
  struct PLACE {
    i32 index;
    I2COORD at;
  };
  struct NEW_PAIR {
    PLACE lower, upper;
  };

  template <class VISIT>
  void visit_cuts(VISIT&& visit) {
    for (CHOP_PT* at = &first_;; at = next_on_rim(*at)) {
      if (is_paired(*at) && at->partner->outline == last_above_.outline) visit(*at);
      if (at == &last_) break;
    }
  }

  // The places above and below the column, where the stroke is thinnest there.
  std::optional<NEW_PAIR> pair_at(i32 x) {
    for (CHOP_PT* q = next_on_rim(first_);; q = next_on_rim(*q)) {
      if (is_paired(*q) && q->position.x >= x && q->partner->position.x >= x &&
          q->partner->outline == first_above_.outline) {
        // Both walks lead left from a cut that lies wholly at or right of the column: backwards
        // below, forwards above.
        const std::optional<PLACE> lower = walk(*q, x, false), upper = walk(*q->partner, x, true);
        if (!lower || !upper || lower->at.y <= upper->at.y) return {};
        return NEW_PAIR{*lower, *upper};
      }
      if (q == &last_) return {};
    }
  }
  // Along the outline to the column, and on while it runs up or down there into the stroke.
  static std::optional<PLACE> walk(const CHOP_PT& from, i32 x, bool forwards) {
    const POLY_STEP& outline = *from.outline;
    OUTLINE_WALKER walker(outline);
    walker.index = from.index;
    walker.x = from.position.x, walker.y = from.position.y;
    const auto step = [&] { forwards ? walker.next() : walker.previous(); };
    i32 left = outline.count;
    for (; walker.x != x; step())
      if (--left < 0) return {};
    PLACE place;
    do {
      place = {walker.index, {static_cast<i16>(walker.x), static_cast<i16>(walker.y)}};
      // y grows downwards, so the upper edge is followed down and the lower edge up: lower places
      // at 20, 19, 18 in the column give 18, the shortest cut.
      step();
    } while (walker.x == x && (forwards ? walker.y > place.at.y : walker.y < place.at.y) && --left > 0);
    return place;
  }
  // The point at the place, a new one unless one stands there already.
  CHOP_PT& enter(const PLACE& place, int direction) {
    DLIST<CHOP_PT>& list = job_.outline.chops;
    CHOP_PT* after = list.front();
    while (after && after->index < place.index) after = list.get_next(after);
    if (after && after->index == place.index) return *after;
    // The point is made in a list of its own, then moved before the first point of higher index:
    // walks along the rim rely on the outline's order.
    DLIST<CHOP_PT> made;
    CHOP_PT* chop = &chop_pt_create(place.at, direction, false, job_.outline, place.index, made);
    made.unlink(chop);
    if (after)
      list.insert_before(after, chop);
    else
      list.append_at_end(chop);
    chop_pt_tangents(*chop, job_.scale.unit);
    chop->box = I2BOX(place.at, place.at);
    return *chop;
  }
  void prefer(CHOP_PT& a, CHOP_PT& b) {
    for (CHOP_PT* chop : {&a, &b}) {
      // The old partner is set free, or it would still point at an end that now belongs to another
      // cut.
      if (is_paired(*chop) && chop->partner != &a && chop->partner != &b) chop->partner->partner = nullptr;
      chop_pt_set_flag(*chop, CHOP_PT::PREFERRED);
      chop_pt_set_flag(*chop, CHOP_PT::DROPPED, false);
    }
    a.partner = &b;
    b.partner = &a;
    const i32 cost = chop_pair_cost(a, job_.scale, &b);
    a.partner_cost = b.partner_cost = std::max(cost, 0);
  }

  const CHOP_JOB& job_;
  // The row's ends as they were: cuts change partners.
  CHOP_PT &first_, &last_, &first_above_, &last_above_;
  i32 left_, right_;
};

// Where the stroke lies between the line's rows tells which letter it belongs to.
void cut_bridge(const CHOP_JOB& job, const PARALLEL_CUTS& row) {
  const CLUMP& clump = job.clump;
  const CHOP_PT &a = *row.first, &b = *row.last;
  const i32 lo = right_end(a) + a.partner->next_cost, hi = left_end(b) - b.next_cost;
  const i32 lower = a.position.y, upper = a.partner->position.y;
  const bool rows_known = clump.baseline != NOT_SET && clump.x_line != NOT_SET && clump.cap_line != NOT_SET;
  const i32 middle = (clump.baseline + clump.x_line) / 2;
  BRIDGE_CUT bridge(job, row);
  // With x_line 100 and baseline 140, middle is 120. A stroke from 118 to 124 lies nearer the
  // middle than either line and is cut at both ends. One from 105 to 110, with cap_line 80, is cut
  // at its right end. One from 132 to 138 is cut between the two.
  if (rows_known && lower - middle < clump.baseline - lower && middle - upper < upper - clump.x_line) {
    bridge.cut({lo});
    if (std::max(hi, left_end(a)) != lo) bridge.cut({hi});
  } else if (rows_known && lower < middle && upper - clump.cap_line > clump.x_line - upper) {
    bridge.cut({hi, MARGIN, 0});
  } else if (hi > lo) {
    // With right_end(a) 10, left_end(b) 20 and next_cost 2 and 1, lo is 12, hi 19 and x 14; the
    // margins become 2 and 3, so they stay within lo and hi.
    const i32 x = std::clamp((left_end(b) + right_end(a)) / 2 - a.partner->next_cost + b.next_cost, lo, hi);
    bridge.cut({x, std::min(MARGIN, x - lo), std::min(MARGIN, hi - x)});
  } else {
    // The overhangs leave no room between the ends; this is the middle of lo and hi.
    bridge.cut({(left_end(b) + a.partner->next_cost - b.next_cost + right_end(a)) / 2, MARGIN, MARGIN});
  }
  bridge.avoid_others();
}

}  // namespace

void find_bridges(const CHOP_JOB& job) {
  const DLIST<CHOP_PT>& list = job.outline.chops;
  if (list.empty()) return;
  bool found = false;
  CHOP_PT* at = list.front();
  while (at) {
    const std::optional<PARALLEL_CUTS> row = find_parallel_cuts(job, at);
    if (!row) break;
    found = true;
    const PARALLEL_CUTS* reached = &*row;
    // Two rows that one thin stroke joins: it is cut where it leaves either.
    const std::optional<PARALLEL_CUTS> next = find_parallel_cuts(job, next_on_rim(*row->last));
    const auto is_joined = [&] {
      const CHOP_PT &b = *row->last, &a2 = *next->first;
      if (&a2 == row->first || a2.position.x <= b.position.x || a2.partner->position.x <= b.partner->position.x)
        return false;
      I2BOX box = box_between(b, a2);
      box |= box_between(*a2.partner, *b.partner);
      return 2 * box.height() <= job.scale.unit;
    };
    if (next && is_joined()) {
      const i32 left = left_end(*row->last) - row->last->next_cost;
      const i32 right = right_end(*next->first) + next->first->partner->next_cost;
      // Both are built before either cuts, because the constructor reads partners that a cut
      // changes.
      BRIDGE_CUT before(job, *row), after(job, *next);
      before.cut({left, MARGIN, 0});
      before.avoid_others();
      after.cut({right, 0, MARGIN});
      after.avoid_others();
      reached = &*next;
    } else {
      cut_bridge(job, *row);
    }
    // Past the list's end the walk would meet rows that are already cut.
    if (row->wrapped || reached->wrapped) break;
    at = list.get_next(reached->last);
  }
  if (!found) return;
  compute_chop_boxes(job);
  measure_overhangs(job);
}

}  // namespace zenk
