/*
 * Gathers close chop points into groups, joins cuts into chains through holes or along the
 * outline, and then keeps the best cut of each group. The group number on each point is the shared
 * state: visit_groups takes neighbours in the list with equal numbers as one group, so grouping
 * must come first. Chains are linked by next_chop and flagged SELECTED before single cuts are
 * chosen, and the choice spares points whose partner is selected already. A last check gives up
 * cuts and chains that the choice has broken.
 */
#include <algorithm>
#include <cstdlib>
#include <optional>
#include <tuple>

#include "Engine/chop/chop_passes.h"

namespace zenk {

namespace {

// --- Groups ---

// Points that grow together. One that stands where a pair's point stands keeps its place; others stand in the middle.
struct CLUSTER {
  i32 x, y;
  int direction;
  i32 weight = 0;  // 0: one point alone; 1: of a pair's point; else how many points the middle is taken of
  bool preferred = false;
  bool paired = false;  // its first point is
  i32 group = 0;        // of its points; -1 once it has gone into another one
  // An index into the sorted vector, or -1; it holds only until the next sort or erase.
  i32 nearest = -1;
};

constexpr i64 UPRIGHT_WEIGHT = 4;  // corners of one place lie side by side, hardly above each other

void find_nearest(std::vector<CLUSTER>& clusters, f32 radius) {
  const auto count = static_cast<i32>(clusters.size());
  const f32 radius2 = radius * radius;
  for (i32 i = 0; i < count; ++i) {
    CLUSTER& c = clusters[i];
    c.nearest = -1;
    f32 least = radius2;
    for (const i32 way : {-1, 1})
      for (i32 j = i + way; j >= 0 && j < count; j += way) {
        const CLUSTER& other = clusters[j];
        if (other.direction != c.direction || static_cast<f32>(std::abs(other.x - c.x)) > radius) break;
        const i64 dx = other.x - c.x, dy = other.y - c.y;
        // With a radius of 9, a point 6 across and 3 up gives 36 + 36 = 72, under 81, and counts
        // as near; one 5 straight up gives 100 and does not.
        const auto distance = static_cast<f32>(UPRIGHT_WEIGHT * dy * dy + dx * dx);
        if (distance >= least || (c.preferred && other.preferred)) continue;
        least = distance;
        c.nearest = j;
      }
  }
}

// Weight 1 holds its place against all others, and c's wins when both have it. A lone point has
// weight 0 but counts as 1 in a mean: c at 10 with weight 3 and a lone point at 14 give (30 + 14)
// / 4 = 11 and weight 4.
void merge(CLUSTER& c, CLUSTER& other, const DLIST<CHOP_PT>& list) {
  const auto middle = [&](i32 weight, i32 other_weight) {
    c.x = (c.x * weight + other.x * other_weight) / (weight + other_weight);
    c.y = (c.y * weight + other.y * other_weight) / (weight + other_weight);
    c.weight = weight + other_weight;
  };
  const auto take_place = [&](const CLUSTER& from) {
    c.x = from.x, c.y = from.y;
    c.weight = 1;
  };
  if (c.weight == 0 && other.weight == 0) {
    if (c.paired == other.paired)
      middle(1, 1);
    else
      take_place(c.paired ? c : other);
  } else if (c.weight == 0 || other.weight == 0) {
    const i32 weight = std::max(c.weight, other.weight);
    if (weight == 1)
      take_place(c.weight ? c : other);
    else
      middle(std::max(c.weight, 1), std::max(other.weight, 1));
  } else if (c.weight == 1 || other.weight == 1) {
    take_place(c.weight == 1 ? c : other);
  } else {
    middle(c.weight, other.weight);
  }
  c.preferred |= other.preferred;
  for (CHOP_PT* chop : list)
    if (chop->group == other.group) chop->group = c.group;
  other.group = -1;
}

void group_rim(POLY_STEP& rim, f32 radius) {
  DLIST<CHOP_PT>& list = rim.chops;
  std::vector<CLUSTER> clusters;
  clusters.reserve(static_cast<std::size_t>(list.size()));
  for (CHOP_PT* chop : list) {
    chop->group = static_cast<i32>(clusters.size());
    clusters.push_back({.x = chop->position.x,
                        .y = chop->position.y,
                        .direction = chop->direction,
                        .preferred = chop_pt_test_flag(*chop, CHOP_PT::PREFERRED),
                        .paired = is_paired(*chop),
                        .group = chop->group});
  }
  // Each round merges only pairs that are nearest to each other, so a cluster takes part in one
  // merger at most, and its new place counts from the next round. A round without a merger ends
  // the loop.
  for (bool merged = true; merged;) {
    merged = false;
    std::ranges::sort(clusters, [](const CLUSTER& a, const CLUSTER& b) {
      return std::tie(a.direction, a.x, a.group) < std::tie(b.direction, b.x, b.group);
    });
    find_nearest(clusters, radius);
    for (std::size_t i = 0; i < clusters.size(); ++i) {
      CLUSTER& c = clusters[i];
      if (c.nearest <= static_cast<i32>(i)) continue;
      CLUSTER& other = clusters[c.nearest];
      if (other.nearest != static_cast<i32>(i)) continue;
      merge(c, other, list);
      merged = true;
    }
    std::erase_if(clusters, [](const CLUSTER& c) { return c.group < 0; });
  }

  // A group that lies around the start of the outline stands at the list's end. Numbers rise along the outline, and a
  // group that others interrupt falls apart.
  if (clusters.size() >= 2)
    while (list.front()->group == list.back()->group) {
      // Two groups at least are needed, or the front would match the back for ever.
      CHOP_PT* chop = list.pop_front();
      list.append_at_end(chop);
    }
  i32 group = -1, former = -1;
  for (CHOP_PT* chop : list) {
    // Groups 5 5 2 2 5 become 0 0 1 1 2.
    if (group < 0 || chop->group != former) ++group;
    former = chop->group;
    chop->group = group;
  }
}

// --- Chains ---

// Whether a cut could go on from one point, upwards, to the other.
bool lies_above(const CHOP_PT& from, const CHOP_PT& to) {
  // y grows downwards, so the target may not be lower. For 10 pixels up, x may differ by at most
  // 4: 0.35 * 10 + 1 = 4.5.
  constexpr f32 SLOPE = 0.35f;
  const auto x = static_cast<f32>(to.position.x - from.position.x);
  const auto y = static_cast<f32>(to.position.y - from.position.y);
  return y <= 0 && SLOPE * y <= x + 1 && -SLOPE * y >= x - 1;
}

// Starts at the lower end of the point's cut and goes down cut by cut, as next_chop of a lower end
// leads to the upper end of the cut below. MAX_CUTS stops links that run in a circle. The result
// may have no partner.
CHOP_PT* chain_start(CHOP_PT& chop) {
  constexpr int MAX_CUTS = 1000;
  CHOP_PT* at = chop.direction == 1 && chop.partner ? chop.partner : &chop;
  for (int cuts = 0; at->next_chop && at->next_chop->partner && cuts < MAX_CUTS; ++cuts) at = at->next_chop->partner;
  return at;
}

struct BEST_PATH {
  std::vector<CUT_ENDS> cuts;
  CHAIN_COST cost;

  void consider(std::span<const CUT_ENDS> path, const CUT_SCALE& scale) {
    const CHAIN_COST new_cost = chop_path_cost(path, scale);
    if (new_cost.cost == NO_CUT || !(new_cost < cost)) return;
    cuts.assign(path.begin(), path.end());
    cost = new_cost;
  }
};

// Looks for the cheapest way up through holes to the outline. Few holes lie above each other in a letter; the budget is
// for what is no letter.
class HOLE_CHAIN_SEARCH {
 public:
  explicit HOLE_CHAIN_SEARCH(const CHOP_JOB& job) : job_(job) {}

  void start(CHOP_PT& lower, CHOP_PT& upper) {
    path_.assign(1, {&lower, &upper});
    search_hole_chain(*upper.outline);
  }
  BEST_PATH best;

 private:
  static constexpr std::size_t MOST_CUTS = 4;

  void search_hole_chain(const POLY_STEP& hole) {
    CHOP_PT* from = path_.back().end;
    for (CHOP_PT* chop : hole.chops) {
      // The budget is shared by all starts of one search object, so once it is used up the best
      // path so far stands. Returning before the push keeps path_ balanced.
      if (--budget_ < 0) return;
      CHOP_PT* end = chop->partner;
      if (chop->direction != -1 || !end || end == from || !lies_above(*from, *chop) || !lies_above(*from, *end))
        continue;
      path_.push_back({chop, end});
      if (end->outline == &job_.outline)
        best.consider(path_, job_.scale);
      else if (path_.size() < MOST_CUTS)
        search_hole_chain(*end->outline);
      path_.pop_back();
    }
  }

  const CHOP_JOB& job_;
  std::vector<CUT_ENDS> path_;
  i32 budget_ = 20000;
};

// Links the cuts of the path to a chain, unless one that holds some of its points is cheaper.
void apply_path(const CHOP_JOB& job, const BEST_PATH& best, bool ends_may_do_better) {
  // The new path must be cheaper than each old chain it takes points from, otherwise nothing
  // changes; only after all the tests are the old chains undone.
  if (best.cuts.empty()) return;
  std::vector<CHOP_PT*> chains;
  for (const CUT_ENDS& cut : best.cuts)
    for (CHOP_PT* chop : {cut.start, cut.end})
      if (chop_pt_test_flag(*chop, CHOP_PT::SELECTED)) {
        CHOP_PT* start = chain_start(*chop);
        if (!start->partner) continue;
        if (!(best.cost < chop_chain_cost(*start, job.scale))) return;
        if (std::ranges::find(chains, start) == chains.end()) chains.push_back(start);
      }
  if (ends_may_do_better)
    for (const CHOP_PT* end : {best.cuts.front().start, best.cuts.back().end})
      if (is_paired(*end) && end->partner->outline == end->outline && end->partner_cost < best.cost.cost) return;

  for (CHOP_PT* start : chains) {
    // Points are gathered first, because clearing next_chop during the visit would break the walk.
    std::vector<CHOP_PT*> points;
    visit_chain(*start, [&points](CHOP_PT& chop) { points.push_back(&chop); });
    for (CHOP_PT* chop : points) {
      chop_pt_set_flag(*chop, CHOP_PT::SELECTED, false);
      chop->next_chop = nullptr;
    }
  }
  const CHOP_PT* before = nullptr;
  for (const CUT_ENDS& cut : best.cuts) {
    const i32 cost = std::max(0, chop_pair_cost(*cut.start, job.scale, cut.end));
    for (const auto& [chop, other] : {std::pair(cut.start, cut.end), {cut.end, cut.start}}) {
      chop->partner = other;
      chop->partner_cost = cost;
      chop->next_chop = nullptr;
      chop_pt_set_flag(*chop, CHOP_PT::SELECTED);
      chop_pt_set_flag(*chop, CHOP_PT::DROPPED, false);
    }
    if (before) {
      // The link goes both ways: for cuts A-B and C-D, B and C point at each other, while A and D
      // have no next_chop and so mark the chain's ends.
      cut.start->next_chop = const_cast<CHOP_PT*>(before);
      cut.start->next_chop->next_chop = cut.start;
    }
    before = cut.end;
  }
}

// Points of one group that follow each other.
struct GROUP {
  CHOP_PT* first;
  CHOP_PT* end;  // the point behind the last one, or null
};
template <class VISIT>
void visit_groups(const DLIST<CHOP_PT>& list, VISIT&& visit) {
  for (CHOP_PT* first = list.front(); first;) {
    CHOP_PT* end = first;
    while (end && end->group == first->group) end = list.get_next(end);
    visit(GROUP{first, end});
    first = end;
  }
}

// --- One cut for each group ---

bool may_be_cut(const CHOP_PT& chop) {
  // A partner on another outline is useful only as part of a chain, since a lone cut into a hole
  // parts nothing.
  return chop.partner && (chop.partner->outline == chop.outline || chop.partner->next_chop);
}

CHOP_PT* best_of_group(const DLIST<CHOP_PT>& list, const GROUP& group) {
  CHOP_PT* best = nullptr;
  for (CHOP_PT* chop = group.first; chop != group.end; chop = list.get_next(chop)) {
    if (chop_pt_pair_kind(*chop) < 0 || !may_be_cut(*chop) || (best && !chop_pt_better(*chop, *best))) continue;
    best = chop;
    // Its partner may get on better with another point of the group.
    CHOP_PT *p = chop->partner, *q = p->partner;
    if (p->outline != chop->outline || !q || q == chop || q->outline != chop->outline || q->group != chop->group ||
        q->partner == p || !chop_pt_better(*p, *best) || (may_be_cut(*q) && !chop_pt_better(*p, *q)))
      continue;
    // q gives up its former partner for p and takes over p's cost, so that the better cut is the
    // one this group offers.
    q->partner = p;
    q->partner_cost = p->partner_cost;
    best = q;
  }
  return best;
}

void select_cut(CHOP_PT& chop) {
  CHOP_PT& partner = *chop.partner;
  if (partner.partner != &chop) {
    // The partner may still be paired with another point. If that was a bridge cut, the mark
    // passes to chop, and the former point loses it and is dropped.
    if (chop_pt_test_flag(partner, CHOP_PT::PREFERRED) && !chop_pt_test_flag(chop, CHOP_PT::PREFERRED)) {
      if (partner.partner) {
        chop_pt_set_flag(*partner.partner, CHOP_PT::PREFERRED, false);
        chop_pt_set_flag(*partner.partner, CHOP_PT::DROPPED);
      }
      chop_pt_set_flag(chop, CHOP_PT::PREFERRED);
    }
    partner.partner = &chop;
  }
  for (CHOP_PT* end : {&chop, &partner}) {
    chop_pt_set_flag(*end, CHOP_PT::DROPPED, false);
    chop_pt_set_flag(*end, CHOP_PT::SELECTED);
  }
}

}  // namespace

void group_chops(const CHOP_JOB& job) {
  constexpr f32 RADIUS = 0.225f;
  for (POLY_STEP* rim : job.rims)
    if (!rim->chops.empty()) group_rim(*rim, RADIUS * static_cast<f32>(job.scale.unit));
}

void link_hole_chains(const CHOP_JOB& job) {
  // The first rim is not treated as a hole, and rims must not be empty, or subspan(1) would be
  // undefined.
  for (POLY_STEP* hole : std::span(job.rims).subspan(1)) {
    const DLIST<CHOP_PT>& list = hole->chops;
    visit_groups(list, [&](const GROUP& group) {
      HOLE_CHAIN_SEARCH search(job);
      for (CHOP_PT* chop = group.first; chop != group.end; chop = list.get_next(chop))
        if (chop->direction == 1 && !chop_pt_test_flag(*chop, CHOP_PT::DROPPED) && chop->partner &&
            chop->partner->outline == &job.outline)
          search.start(*chop->partner, *chop);
      apply_path(job, search.best, true);
    });
  }
  // This waits until all holes are done: a chain from a later hole may select points of an earlier
  // one.
  for (POLY_STEP* hole : std::span(job.rims).subspan(1))
    for (CHOP_PT* chop : hole->chops)
      if (!chop_pt_test_flag(*chop, CHOP_PT::SELECTED)) chop_pt_set_flag(*chop, CHOP_PT::DROPPED);
}

void link_same_outline_chains(const CHOP_JOB& job) {
  constexpr i32 LEAST_OVERHANG = 3, LEAST_DEPTH = 2;
  std::vector<CHOP_PT*> lower, upper;
  for (CHOP_PT* chop : job.outline.chops) {
    const CHOP_PT* p = chop->partner;
    if (!p || p->outline != chop->outline || chop_pt_test_flag(*chop, CHOP_PT::DROPPED) ||
        chop_pt_test_flag(*p, CHOP_PT::DROPPED))
      continue;
    // Only where the cut alone would leave much of one letter with the other.
    const i32 least = std::abs(chop->position.x - p->position.x) + LEAST_OVERHANG;
    // With ends 2 apart, least is 5, and both overhangs must be at least 6.
    if (chop->next_cost <= least || p->next_cost <= least) continue;
    const bool upwards = chop->direction == -1;
    // The outline must run into the point and back out by at least 2: up then down for a lower
    // point, down then up for an upper one.
    const i32 depth =
        upwards ? std::min<i32>(-chop->arriving.y, chop->leaving.y) : std::min<i32>(chop->arriving.y, -chop->leaving.y);
    if (depth >= LEAST_DEPTH) (upwards ? lower : upper).push_back(chop);
  }
  for (std::size_t first = 0, end = 0; first < lower.size(); first = end) {
    BEST_PATH best;
    for (; end < lower.size() && lower[end]->group == lower[first]->group; ++end) {
      CHOP_PT &a = *lower[end], &e = *a.partner;
      for (CHOP_PT* d : upper) {
        CHOP_PT* q = d->partner;
        if (d == &e || q == &a || q == &e || !lies_above(e, *q) || !lies_above(e, *d)) continue;
        best.consider(std::vector<CUT_ENDS>{{&a, &e}, {q, d}}, job.scale);
      }
    }
    apply_path(job, best, false);
  }
}

void select_group_cuts(const CHOP_JOB& job) {
  const DLIST<CHOP_PT>& list = job.outline.chops;
  visit_groups(list, [&](const GROUP& group) {
    CHOP_PT* best = best_of_group(list, group);
    const auto is_kept_bridge = [best](const CHOP_PT& chop) {
      // Within a group a second bridge cut may survive beside the best, if both are PREFERRED and
      // it has another partner.
      return chop_pt_test_flag(*best, CHOP_PT::PREFERRED) && chop_pt_test_flag(chop, CHOP_PT::PREFERRED) &&
             !chop_pt_test_flag(chop, CHOP_PT::DROPPED) && is_paired(chop) && chop.partner != best->partner;
    };
    for (CHOP_PT* chop = group.first; chop != group.end; chop = list.get_next(chop)) {
      if (!best) {
        chop->partner = nullptr;
      } else if (chop == best || is_kept_bridge(*chop)) {
        select_cut(*chop);
      } else if (chop != best->partner && !(chop->partner && chop_pt_test_flag(*chop->partner, CHOP_PT::SELECTED))) {
        // Spared are the best point's partner and points whose partner is selected, because
        // dropping them would break a cut that is already chosen.
        chop_pt_set_flag(*chop, CHOP_PT::DROPPED);
        chop_pt_set_flag(*chop, CHOP_PT::SELECTED, false);
      }
    }
  });
}

void check_chain_discards(const CHOP_JOB& job) {
  for (CHOP_PT* chop : job.outline.chops) {
    if (chop->next_chop || !chop->partner) continue;
    if (!chop->partner->next_chop) {
      if (!chop_pt_test_flag(*chop, CHOP_PT::DROPPED) || chop_pt_test_flag(*chop->partner, CHOP_PT::DROPPED)) continue;
      chop_pt_set_flag(*chop->partner, CHOP_PT::DROPPED);
      chop_pt_set_flag(*chop, CHOP_PT::SELECTED, false);
      continue;
    }
    // The flags are gathered over the whole chain first: one dropped point is enough to give up
    // all of it.
    bool is_broken = false;
    visit_chain(*chop, [&](const CHOP_PT& end) { is_broken |= chop_pt_test_flag(end, CHOP_PT::DROPPED); });
    if (is_broken) discard_chain(*chop);
  }
}

}  // namespace zenk
