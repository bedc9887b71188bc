/*
 * Weeds out chop points in rounds: flags are set on the points first, and a shared deletion then
 * removes those that their flags or a missing partner condemn. Acceptance is written on each point
 * of a chain, not just on its ends. The marks for accepted cuts must be set before the pass that
 * deletes everything unmarked.
 */
#include <algorithm>

#include "Core/ocrclass/records/letter.h"
#include "Engine/analysis/confidence.h"
#include "Engine/chop/chop_passes.h"

namespace zenk {

namespace {

// Deletes the points that `is_dead` names. The last point before them that stays takes over what their boxes hold.
template <class DEAD>
void delete_chops(const CHOP_JOB& job, DEAD&& is_dead) {
  // Verdicts, links and deletion take separate rounds: a verdict may read a partner, and a link
  // may lead to another rim, so no point may go while one still leads to it.
  visit_chops(job, [&](CHOP_PT& chop) { chop_pt_set_flag(chop, CHOP_PT::DROPPED, is_dead(chop)); });
  const auto forget = [](CHOP_PT*& link) {
    if (link && chop_pt_test_flag(*link, CHOP_PT::DROPPED)) link = nullptr;
  };
  visit_chops(job, [&](CHOP_PT& chop) { forget(chop.partner), forget(chop.next_chop); });
  for (POLY_STEP* rim : job.rims) {
    // Outlines are closed, so points dropped at the front hand their boxes to the last one kept.
    CHOP_PT* kept = rim->chops.back();
    while (kept && chop_pt_test_flag(*kept, CHOP_PT::DROPPED)) kept = rim->chops.get_prev(kept);
    for (DLIST_ITERATOR<CHOP_PT> at(rim->chops); *at;) {
      if (!chop_pt_test_flag(**at, CHOP_PT::DROPPED)) {
        kept = *at;
        ++at;
        continue;
      }
      if (kept) kept->box |= at->box;
      delete at.remove();
    }
  }
}

}  // namespace

void accept_cuts(const CHOP_JOB& job) {
  constexpr i32 LIKELY = right_in(0.7);
  for (CHOP_PT* chop : job.outline.chops) {
    if (chop->next_chop || !chop_pt_test_flag(*chop, CHOP_PT::SELECTED)) continue;
    if (chop->value <= 0)
      discard_chain(*chop);
    else
      chop_pt_set_flag(*chop, CHOP_PT::SURE, chop->model_score >= LIKELY);  // geometry alone is never that sure
  }
}

void drop_dead_chops(const CHOP_JOB& job) {
  delete_chops(job, [](const CHOP_PT& chop) { return chop_pt_test_flag(chop, CHOP_PT::DROPPED) || !is_paired(chop); });
}

void mark_accepted_cuts(const CHOP_JOB& job) {
  const I2BOX& box = job.outline.box;
  for (CHOP_PT* chop : job.outline.chops) {
    if (chop->direction != -1 || chop->next_chop || !chop->partner) continue;
    const CHOP_PT* end = chop_chain_end(*chop);
    if (!end || end->outline != chop->outline) continue;
    // What leans or hangs over must leave more than itself on both sides.
    const i32 lo = std::min(chop->position.x, end->position.x), hi = std::max(chop->position.x, end->position.x);
    // With a box from 0 to 40, ends at 18 and 20 and next_cost 1 each, twice is 8 against 23 and
    // 21, and the cut passes; ends at 2 and 5 give 10 against 6 on the left and fail.
    const i32 twice = 2 * (hi - lo + chop->next_cost + end->next_cost);
    if (twice >= box.x1 - lo + chop->next_cost || twice >= hi - box.x0 + end->next_cost) continue;
    const u32 flag = chop->partner->next_chop ? CHOP_PT::ACCEPTED_CHAIN : CHOP_PT::ACCEPTED;
    visit_chain(*chop, [flag](CHOP_PT& c) { chop_pt_set_flag(c, flag); });
  }
}

void keep_accepted_cuts(const CHOP_JOB& job) {
  constexpr u32 ACCEPTED = CHOP_PT::ACCEPTED | CHOP_PT::ACCEPTED_CHAIN;
  delete_chops(job, [](const CHOP_PT& chop) {
    return !is_paired(chop) || !(chop_pt_test_flag(chop, ACCEPTED) || chop_pt_test_flag(*chop.partner, ACCEPTED));
  });
}

}  // namespace zenk
