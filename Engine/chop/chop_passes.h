// The passes of the vectoriser over the chop points of one outline and its holes. Its own sources share them.
//
// Points are found and paired while they stand in lists of the job; then each stands in its outline's list, in the
// order of the outline. A pair is whole when each is the other's partner. While points are paired, next_cost is the
// cost of the link to the next chop; afterwards it is the overhang of the parts beside the cut.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Engine/chop/chop_scoring.h"
#include "Engine/chop/cut_network.h"
#include "Engine/chop/upright_ink.h"

namespace zenk {

struct CHOP_JOB {
  const CLUMP& clump;
  POLY_STEP& outline;
  CUT_SCALE scale;
  std::vector<POLY_STEP*> rims;  // the outline, then its holes
};

inline bool is_hole(const POLY_STEP& outline) { return as_outline(outline.parent) != nullptr; }
inline bool is_paired(const CHOP_PT& chop) { return chop.partner && chop.partner->partner == &chop; }
// The point that follows on its outline, around the list's end if need be.
inline CHOP_PT* next_on_rim(const CHOP_PT& chop) {
  const DLIST<CHOP_PT>& ring = chop.outline->chops;
  CHOP_PT* next = ring.get_next(&chop);
  return next ? next : ring.front();
}
template <class VISIT>
void visit_chops(const CHOP_JOB& job, VISIT&& visit) {
  for (POLY_STEP* rim : job.rims)
    for (CHOP_PT* chop : rim->chops) visit(*chop);
}
// Calls visit for the two ends of every cut of the chain that begins at the point, or of its pair.
template <class VISIT>
void visit_chain(CHOP_PT& start, VISIT&& visit) {
  constexpr int MAX_CUTS = 1000;
  CHOP_PT* at = &start;
  for (int cuts = 0; at && cuts < MAX_CUTS; ++cuts) {
    CHOP_PT* end = at->partner;
    CHOP_PT* next = end ? end->next_chop : nullptr;
    visit(*at);
    if (end) visit(*end);
    at = next;
  }
}
inline void discard_chain(CHOP_PT& start) {
  visit_chain(start, [](CHOP_PT& chop) {
    chop_pt_set_flag(chop, CHOP_PT::SELECTED, false);
    chop_pt_set_flag(chop, CHOP_PT::DROPPED);
  });
}

// --- chop_point_pairing.cpp: from the outline to pairs ---

// Points at the corners that turn into the ink, and at ledges of more than `min_run` pixels, of the outline and its
// holes.
void find_run_chops(const CHOP_JOB& job, i32 min_run, DLIST<CHOP_PT>& list);
// Gives every point the cheapest partner on the other side of the ink.
void pair_chops_in_window(const I2BOX& box, DLIST<CHOP_PT>& list, const CUT_SCALE& scale);
// Deletes pairs that lie so close along one outline that they only cut off a bump.
void drop_short_pairs(DLIST<CHOP_PT>& list, i32 unit);
// Looks across the stroke from every point of `from`, which are of direction -side, for a place on the outlines where
// none of `others` stands. New points go to `made`; next_chop of the points leads to them.
void find_opposite_chops(const CHOP_JOB& job, i32 reach, int side, DLIST<CHOP_PT>& from, const DLIST<CHOP_PT>& others,
                         DLIST<CHOP_PT>& made);
// Makes those links partners where that is cheaper, and deletes new points that nothing leads to any more.
void resolve_next_links(DLIST<CHOP_PT>& list, DLIST<CHOP_PT>& made, const CUT_SCALE& scale);

// --- chop_point_finder.cpp: what several passes need again ---

void compute_chop_boxes(const CHOP_JOB& job);  // each point's box holds its outline up to the next point
void measure_overhangs(const CHOP_JOB& job);

// --- chop_bridges.cpp ---

// Where a level stroke joins two letters any cut through it is as short as the next: takes the one that leaves both
// letters whole.
void find_bridges(const CHOP_JOB& job);

// --- chop_groups_and_chains.cpp: one cut for each place ---

void group_chops(const CHOP_JOB& job);               // points that mark the same place get one group number
void link_hole_chains(const CHOP_JOB& job);          // cuts that must cross holes
void link_same_outline_chains(const CHOP_JOB& job);  // and those that cross a bay of the outline
void select_group_cuts(const CHOP_JOB& job);
void check_chain_discards(const CHOP_JOB& job);  // a chain without one of its links is none

// --- chop_seams.cpp ---

// The way of a cut from below to above: start and end of each part that goes through ink.
using CUT_LINE = std::vector<I2COORD>;

// Where the network sees letters meet.
class CUT_PLACES {
 public:
  explicit CUT_PLACES(const CHOP_JOB& job);

  bool empty() const { return places_.empty(); }
  // Whether a cut between corners could stay. It is hardly ever much likelier than the best column.
  bool may_lead_by_corners() const;
  // Deletes the points that stand too far from all places for such a cut.
  void keep_near(DLIST<CHOP_PT>& points, i32 unit) const;
  // Whether one of its cuts may become CHOP_PT::SURE.
  bool is_sure() const;
  // Drops cuts elsewhere, ranks the others, and adds cuts through the places that have none.
  void add_seams(const CHOP_JOB& job) const;

 private:
  struct PLACE {
    i32 u;         // column of the upright ink
    f32 odds = 0;  // logarithm
  };
  struct CUT {
    CUT_LINE line;
    f32 odds = 0;
    CHOP_PT* start = nullptr;
  };
  void judge(std::span<PLACE> places) const;  // by rising column
  void judge_columns(std::span<const i32> columns) const;
  f32 odds_near(i32 u) const;
  // Of seams, which have a column for each row of the ink.
  std::vector<f32> odds_along(std::span<const std::vector<i32>> seams) const;
  std::vector<PLACE> places_beside(i32 unit) const;
  std::vector<CUT> judge_cuts(const CHOP_JOB& job) const;

  UPRIGHT_INK ink_;
  CUT_VIEW view_;
  // What was looked at last, and its first column.
  mutable CUT_VIEW::STRIP strip_;
  mutable i32 strip_at_ = -CUT_VIEW::STRIP_WIDTH;
  mutable std::vector<f32> odds_;  // of each column; NOT_JUDGED
  std::vector<PLACE> places_;      // the likeliest first
};
// Nothing when the network cannot tell: without its file, and where the line has no levels.
std::optional<CUT_PLACES> find_cut_places(const CHOP_JOB& job);

// --- chop_acceptance.cpp: what stays ---

void accept_cuts(const CHOP_JOB& job);         // CHOP_PT::SURE
void drop_dead_chops(const CHOP_JOB& job);     // deletes what has no partner
void mark_accepted_cuts(const CHOP_JOB& job);  // CHOP_PT::ACCEPTED and ACCEPTED_CHAIN
void keep_accepted_cuts(const CHOP_JOB& job);  // deletes all others

}  // namespace zenk
