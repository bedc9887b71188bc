/*
 * Collects the chains of chop points on a clump's outlines, ranks them by the value of their first
 * point, and lifts a chosen one off into a CHOP_CUT that vecchop_apply can cut along. Lifting
 * moves the points themselves from the outlines to the cut, so a successful find or take changes
 * the clump, and the next call sees only what is left. Chains are followed from partner to next
 * chop, and each walk has a guard against links that run in a circle.
 */
#include "Engine/chop/chain_chopper.h"

#include <algorithm>

#include "Core/ocrclass/letters/clump_slant.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/chop/chop_point_finder.h"

namespace zenk {

namespace {

// The points of the chain in its order: each cut's start and end.
std::vector<CHOP_PT*> chain_points(CHOP_PT& start) {
  std::vector<CHOP_PT*> points;
  CHOP_PT* at = &start;
  while (at && at->partner &&
         std::ranges::find(points, at) == points.end()) {  // links of a bad file may run in a circle
    points.push_back(at);
    points.push_back(at->partner);
    at = at->partner->next_chop;
  }
  return points;
}

std::vector<CHOP_PT*> chain_starts(CLUMP& clump) {
  find_postponed_cuts(clump);
  std::vector<CHOP_PT*> starts;
  for (const POLY_STEP* outline : clump.outlines)
    for (CHOP_PT* chop : outline->chops)
      if (is_chain_start(*chop)) starts.push_back(chop);
  return starts;
}

CHOP_CUT take_chain(CHOP_PT& start, CLUMP& holder) {
  CHOP_CUT cut;
  // The points are gathered before the first is unlinked. Each leaves the list of its own outline,
  // which can differ along a chain. Starts have a partner, so the chain is not empty and back() is
  // valid.
  for (CHOP_PT* chop : chain_points(start)) {
    chop->outline->chops.unlink(chop);
    cut.chain.append_at_end(chop);
  }
  cut.value = start.value;
  cut.point = start.position;
  cut.vector = cut.chain.back()->position - start.position;
  cut.slant = clump_slant(holder);
  return cut;
}

}  // namespace

std::optional<CHOP_CUT> vecchop_find(LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  constexpr i32 LEAST_VALUE = 10;
  CHOP_PT* best = nullptr;
  CLUMP* holder = nullptr;
  for (CLUMP* clump : LETTER_CLUMPS(letter, clumps))
    for (CHOP_PT* chop : chain_starts(*clump))
      if (!best || chop->value > best->value) best = chop, holder = clump;
  if (!best || best->value < LEAST_VALUE) return {};
  return take_chain(*best, *holder);
}

i32 vecchop_count(CLUMP& clump) { return static_cast<i32>(chain_starts(clump).size()); }

std::optional<CHOP_CUT> vecchop_take(CLUMP& clump, i32 better) {
  std::vector<CHOP_PT*> starts = chain_starts(clump);
  if (better < 0 || better >= std::ssize(starts)) return {};
  // The sort is stable, so chains of equal value keep outline order: with values 20, 35, 20,
  // better = 1 takes the first 20.
  std::ranges::stable_sort(starts, [](const CHOP_PT* a, const CHOP_PT* b) { return a->value > b->value; });
  return take_chain(*starts[better], clump);
}

CLUMP* vecchop_apply(CLUMP& clump, CHOP_CUT cut, DLIST<CLUMP>& clumps) {
  return cut.chain.empty() ? nullptr : clump_split_at_chops(clump, cut.chain, cut.slant, clumps);
}

void copy_chop_chain(CHOP_PT& start, DLIST<CHOP_PT>& list) {
  const std::vector<CHOP_PT*> points = chain_points(start);
  std::vector<CHOP_PT*> copies;
  for (CHOP_PT* chop : points) {
    copies.push_back(new CHOP_PT);
    chop_pt_copy(*copies.back(), *chop);
    list.append_at_end(copies.back());
  }
  // A point may link to one copied after it, so links wait until every copy exists.
  for (CHOP_PT* copy : copies) chop_pt_relink(*copy);
  for (std::size_t i = 0; i < points.size(); ++i) {
    copies[i]->copy = points[i];
    points[i]->copy = nullptr;
  }
}

bool chain_lies_between(const CHOP_PT& start, i32 lo, i32 hi) {
  constexpr int LONGEST_CHAIN = 100;
  int steps = 0;
  for (const CHOP_PT* chop = &start; chop; chop = chop->partner ? chop->partner->next_chop : nullptr) {
    if (++steps > LONGEST_CHAIN) return false;
    for (const CHOP_PT* end : {chop, static_cast<const CHOP_PT*>(chop->partner)})
      if (end && (end->position.x < lo || end->position.x > hi)) return false;
  }
  return true;
}

}  // namespace zenk
