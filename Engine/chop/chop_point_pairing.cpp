/*
 * Makes chop points at the corners of the outlines and finds partners for them across the ink.
 * Points first choose among themselves by cost, and pairs around a mere bump are deleted. For a
 * corner that faces a smooth edge, a second walk along the outlines lays a new point where its cut
 * would end, held at first by next_chop; resolving turns that link into a partner or gives it up.
 * The incoming counts tell when a new point may be deleted.
 */
#include <algorithm>
#include <cstdlib>
#include <functional>
#include <utility>

#include "Engine/chop/chop_passes.h"

namespace zenk {

namespace {

// Walks the steps of one outline and makes a point wherever its way turns into the ink.
//
// The outline runs level between two upright steps. When these point the same way the run is a ledge, else a top or a
// bottom of the ink or, where the ink lies around it, of the paper.
class RUN_WALK {
 public:
  RUN_WALK(POLY_STEP& outline, i32 min_run, DLIST<CHOP_PT>& list)
      : outline_(outline),
        list_(list),
        min_run_(min_run),
        hole_(is_hole(outline)),
        flipped_(poly_test_flag(outline, POLY_INVERSE) != hole_) {}

  void run() {
    // The chain is a ring: a run still open at its end was closed when the walk began, so nothing
    // follows the loop. An outline without an upright step gets no points.
    if (!open_at_start()) return;
    i32 i = 0;
    for_each_step(outline_, [&](i32 x, i32 y, int code) {
      at_ = {static_cast<i16>(x), static_cast<i16>(y)};
      const I2COORD step = step_vector(code);
      if (step.y == 0)
        go_level(i);
      else if (step.y != vertical_)
        turn(i, step.y);
      else
        go_on(i);
      ++i;
    });
  }

 private:
  // The run that the chain's start lies in.
  bool open_at_start() {
    OUTLINE_WALKER walker(outline_);
    for (; length_ < outline_.count; ++length_) {
      walker.previous();
      vertical_ = step_vector(walker.code()).y;
      if (vertical_ != 0) break;
      start_ = {static_cast<i16>(walker.x), static_cast<i16>(walker.y)};
    }
    side_ = length_ > 0 && is_side(start_);
    return vertical_ != 0;
  }
  void go_level(i32 i) {
    if (length_ == 0) {
      start_ = at_;
      side_ = hole_ && is_side(at_);
      if (side_) make(at_, vertical_, false, i);
    }
    ++length_;
  }
  void turn(i32 i, int vertical) {
    // Down, left and up on an outline that is not flipped is the floor of a notch from above: both
    // its ends get a point that cuts on downwards. Down, right and up is the bottom of the ink,
    // where no corner turns inwards.
    if (runs_right() != (vertical_ > 0)) {
      // i - length_ is the index where the run began. It is below zero if that was before the
      // chain's start: a run of 5 steps with 2 of them after the start gives -3.
      if (!side_) make(start_, vertical_, false, i - length_);
      make(at_, vertical_, true, i);
      side_ |= hole_ && is_side(at_);
    } else if (ends_at_side()) {
      make(at_, vertical_, false, i);
    }
    vertical_ = vertical;
    length_ = 0;
  }
  void go_on(i32 i) {
    // Only one corner of a ledge turns into the ink. When not flipped, a run to the right between
    // steps down has it at its end, and the cut goes back up; a run to the left has it at its
    // start, and the cut goes on down.
    if (length_ > min_run_) {
      if (runs_right() == (vertical_ > 0))
        make(at_, -vertical_, true, i);
      else if (!side_)
        make(start_, vertical_, false, i - length_);
    } else if (length_ > 0 && ends_at_side()) {
      make(at_, -vertical_, false, i);
    }
    length_ = 0;
  }

  bool runs_right() const { return (at_.x > start_.x) != flipped_; }
  bool is_side(I2COORD p) const { return p.x == outline_.box.x0 || p.x == outline_.box.x1; }
  // The far left and right of a hole are places where a cut through it may begin; each counts once.
  bool ends_at_side() {
    if (!hole_ || side_ || !is_side(at_)) return false;
    side_ = true;
    return true;
  }
  void make(I2COORD p, int direction, bool run_end, i32 index) {
    chop_pt_create(p, direction, run_end, outline_, index, list_);
  }

  POLY_STEP& outline_;
  DLIST<CHOP_PT>& list_;
  i32 min_run_;
  bool hole_, flipped_;
  int vertical_ = 0;  // where the last upright step went
  I2COORD at_, start_;
  i32 length_ = 0;  // of the run that began at start_
  bool side_ = false;
};

// Points by x, to look for those near a column in one step.
class CHOP_COLUMNS {
 public:
  CHOP_COLUMNS(DLIST<CHOP_PT>& list, const I2BOX& box) : left_(box.x0) {
    list.sort(compare_chop_x);
    first_.assign(static_cast<std::size_t>(box.width()) + 2, 0);
    for (CHOP_PT* chop : list) {
      points_.push_back(chop);
      ++first_[place(chop->position.x) + 1];
    }
    // Now first_[c] is the number of points left of column c. With left_ 10, width 3 and points at
    // 10, 12 and 12 it holds 0, 1, 1, 3, 3, so between(11, 12) returns the last two points.
    for (std::size_t i = 1; i < first_.size(); ++i) first_[i] += first_[i - 1];
  }
  std::span<CHOP_PT* const> between(i32 lo, i32 hi) const {
    const std::size_t from = first_[place(lo)], to = first_[place(hi) + 1];
    return std::span(points_).subspan(from, to - from);
  }

 private:
  std::size_t place(i32 x) const {
    return static_cast<std::size_t>(std::clamp<i32>(x - left_, 0, static_cast<i32>(first_.size()) - 2));
  }
  i32 left_;
  std::vector<CHOP_PT*> points_;
  std::vector<std::size_t> first_;
};

// Where points of a list stand, by outline and index.
class TAKEN_PLACES {
 public:
  explicit TAKEN_PLACES(const DLIST<CHOP_PT>& list) {
    for (const CHOP_PT* chop : list) places_.emplace_back(chop->outline, chop->index);
    std::ranges::sort(places_, before);
  }
  bool holds(const POLY_STEP& outline, i32 index) const {
    return std::ranges::binary_search(places_, std::pair(&outline, index), before);
  }

 private:
  using PLACE = std::pair<const POLY_STEP*, i32>;
  static bool before(const PLACE& a, const PLACE& b) {
    // The built-in order of pointers to separate objects is unspecified. std::less gives a total
    // order, which the sort and the binary search need.
    return a.first != b.first ? std::less<>()(a.first, b.first) : a.second < b.second;
  }
  std::vector<PLACE> places_;
};

// Only for points that no next_chop leads to any more, or that link would dangle. The corner that
// the point itself leads to loses one incoming link.
void delete_made(CHOP_PT* chop, DLIST<CHOP_PT>& made) {
  if (chop->next_chop) --chop->next_chop->incoming;
  made.unlink(chop);
  delete chop;
}

// The point that stands for one place of an outline, made when the first link to it pays.
class OPPOSITE_PLACE {
 public:
  OPPOSITE_PLACE(POLY_STEP& outline, i32 index, I2COORD at, int side, const TAKEN_PLACES& taken, DLIST<CHOP_PT>& made)
      : outline_(outline), index_(index), at_(at), side_(side), taken_(taken), made_(made) {}

  void link(CHOP_PT& chop, const CUT_SCALE& scale) {
    const I2COORD d = chop.position - at_;
    const i64 dx = d.x, dy = d.y;
    constexpr i64 STEEPNESS = 4;
    // A cut must be at least twice as high as wide: 3 across passes with 6 up or down, but not
    // with 5, as 36 > 25.
    if (STEEPNESS * dx * dx > dy * dy) return;
    CHOP_PT* former = chop.next_chop;
    if (former && chop.next_cost <= dx * dx + dy * dy) return;
    const i32 cost = chop_dir_cost(d, side_, scale);
    if (cost < 0 || (former && chop.next_cost <= cost) || (!point_ && taken_.holds(outline_, index_))) return;
    // No other corner leads to the former point, so it can move here instead of being deleted and
    // made anew.
    if (former && former->incoming <= 1 && !point_) {
      move_here(*former, chop, cost);
      return;
    }
    if (!point_) point_ = &chop_pt_create(at_, side_, false, outline_, index_, made_);
    chop_pt_set_next(chop, point_, cost);
    if (former && former->incoming == 0) delete_made(former, made_);
  }

 private:
  void move_here(CHOP_PT& point, CHOP_PT& chop, i32 cost) {
    point.position = at_;
    point.index = index_;
    point.outline = &outline_;
    if (point.next_chop != &chop) {
      if (point.next_chop) --point.next_chop->incoming;
      point.next_chop = &chop;
      ++chop.incoming;
    }
    point.next_cost = chop.next_cost = cost;
    point_ = &point;
  }

  POLY_STEP& outline_;
  i32 index_;
  I2COORD at_;
  int side_;
  const TAKEN_PLACES& taken_;
  DLIST<CHOP_PT>& made_;
  CHOP_PT* point_ = nullptr;
};

}  // namespace

void find_run_chops(const CHOP_JOB& job, i32 min_run, DLIST<CHOP_PT>& list) {
  for (POLY_STEP* rim : job.rims)
    if (rim->count > 0) RUN_WALK(*rim, min_run, list).run();
}

void pair_chops_in_window(const I2BOX& box, DLIST<CHOP_PT>& list, const CUT_SCALE& scale) {
  constexpr i32 EASE = 6;  // the quality factor may lower a cost that far
  list.sort(compare_chop_x);
  for (CHOP_PT* chop : list) {
    // A cut may go no further sideways than there is room ahead of it in the box.
    const i32 reach = chop->direction == 1 ? box.y1 - chop->position.y : chop->position.y - box.y0;
    // False when no point further on can do. A cost is never below the squared distance.
    const auto consider = [&](CHOP_PT& other) {
      const i32 dx = std::abs(other.position.x - chop->position.x);
      // With a partner cost of 10 the walk ends at dx 8, as 64 / 6 is 10, but goes on at 7, where
      // 49 / 6 is 8. The list is sorted by x, so dx cannot shrink again on that side.
      if (dx > reach || (chop->partner && static_cast<i64>(dx) * dx / EASE >= chop->partner_cost)) return false;
      if (other.direction == chop->direction) return true;
      const i32 way = chop_dir_cost(other.position - chop->position, chop->direction, scale);
      if (way < 0 || (chop->partner && way / EASE >= chop->partner_cost)) return true;
      const i32 cost = chop_pair_cost(*chop, scale, &other);
      // The other point chooses at its own turn, so the pair need not become whole. Of equal costs
      // the first one found stays, which favours the left side.
      if (cost >= 0 && (!chop->partner || cost < chop->partner_cost)) chop_pt_set_partner(*chop, &other, cost);
      return true;
    };
    for (CHOP_PT* at = list.get_prev(chop); at && consider(*at);) at = list.get_prev(at);
    for (CHOP_PT* at = list.get_next(chop); at && consider(*at);) at = list.get_next(at);
  }
}

void drop_short_pairs(DLIST<CHOP_PT>& list, i32 unit) {
  for (CHOP_PT* chop : list) {
    if (!is_paired(*chop) || chop->partner->outline != chop->outline) continue;
    const i32 apart = std::abs(chop->index - chop->partner->index);
    // Takes the shorter way around the ring: indices 3 and 97 of 100 lie 6 apart, and 2 * 6 is
    // below a unit of 20, so that pair goes.
    if (2 * std::min(apart, chop->outline->count - apart) >= unit) continue;
    chop_pt_set_flag(*chop, CHOP_PT::DROPPED);
    chop_pt_set_flag(*chop->partner, CHOP_PT::DROPPED);
  }
  // A point may have chosen a dropped one without being chosen back. Its partner must be cleared
  // before the deletion, or it would dangle.
  for (CHOP_PT* chop : list)
    if (chop->partner && chop_pt_test_flag(*chop->partner, CHOP_PT::DROPPED)) chop->partner = nullptr;
  for (DLIST_ITERATOR<CHOP_PT> at(list); *at;) {
    if (chop_pt_test_flag(**at, CHOP_PT::DROPPED))
      delete at.remove();
    else
      ++at;
  }
}

void find_opposite_chops(const CHOP_JOB& job, i32 reach, int side, DLIST<CHOP_PT>& from, const DLIST<CHOP_PT>& others,
                         DLIST<CHOP_PT>& made) {
  if (from.empty()) return;
  const CHOP_COLUMNS columns(from, job.outline.box);
  const TAKEN_PLACES taken(others);
  for (POLY_STEP* rim : job.rims) {
    if (rim->count == 0) continue;
    const bool flipped = poly_test_flag(*rim, POLY_INVERSE) != is_hole(*rim);
    I2COORD before = step_vector_at(*rim, rim->count - 1);
    i32 i = 0;
    for_each_step(*rim, [&](i32 x, i32 y, int code) {
      const I2COORD step = step_vector(code), last = std::exchange(before, step);
      const i32 index = i++;
      // Level, with the ink on the point's side, and no corner that turns away from it.
      const i32 along = last.x + step.x, bend = step.y - last.y;
      // For side 1, not flipped, the way must go left, with the ink below it. Up and then left
      // bends by 1, an outer corner, and is passed over; down and then left bends by -1 and
      // counts.
      if (along == 0 || (along < 0) != ((side == 1) != flipped) || bend * side > 0) return;
      const auto near = columns.between(x - reach, x + reach);
      if (near.empty()) return;
      OPPOSITE_PLACE place(*rim, index, {static_cast<i16>(x), static_cast<i16>(y)}, side, taken, made);
      for (CHOP_PT* chop : near)
        if ((chop->position.y - y) * side >= 0) place.link(*chop, job.scale);
    });
  }
}

void resolve_next_links(DLIST<CHOP_PT>& list, DLIST<CHOP_PT>& made, const CUT_SCALE& scale) {
  for (CHOP_PT* chop : list) {
    CHOP_PT* opposite = chop->next_chop;
    if (!opposite) continue;
    chop->next_cost = 0;
    const i32 cost = chop_pair_cost(*chop, scale, opposite);
    if (cost >= 0 && (!chop->partner || cost < chop->partner_cost)) {
      chop_pt_set_partner(*chop, opposite, cost);
      // Cleared directly and not through chop_pt_set_next, so this line leaves incoming as it is.
      // If it fell here, another corner that gives up its link could bring it to 0 and delete a
      // point that is now a partner.
      chop->next_chop = nullptr;
      if (opposite->partner == chop) opposite->partner_cost = cost;
    } else {
      chop_pt_set_next(*chop, nullptr, 0);
      if (opposite->incoming == 0) delete_made(opposite, made);
    }
  }
}

}  // namespace zenk
