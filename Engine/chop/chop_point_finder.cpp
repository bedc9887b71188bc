/*
 * Finds cuts in two ways, between corner points and through columns where the network sees letters
 * meet, and leaves them as points on the outline and its holes. The passes share one job for each
 * outline. Corner points are first paired in lists of their own and then moved to the outlines;
 * the later passes need them there in rising index and build on the groups, links and flags set
 * before. A clump is searched at once, or its outlines are marked and searched on demand.
 */
#include "Engine/chop/chop_point_finder.h"

#include <algorithm>
#include <utility>

#include "Core/debug/debug_windows.h"
#include "Core/ocrclass/letters/clump_slant.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/outlines/chop_lists.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/chop/chop_passes.h"

namespace zenk {

namespace {

constexpr i32 USUAL_HEIGHT = 20;  // of small letters, where the line has not told
// A picture in dots has more corners than any run of joined letters. Nothing there can be cut, and every pass over
// pairs of points would take its time.
constexpr int MOST_POINTS = 8000;

i32 small_letter_height(const CLUMP& clump) {
  // y grows downwards, so a usable baseline has the larger value: 40 and 18 give 22, while an
  // unset or reversed pair gives 20. The result is the unit for ledges, reach and short pairs.
  const bool known = clump.baseline != NOT_SET && clump.x_line != NOT_SET && clump.baseline > clump.x_line;
  return known ? clump.baseline - clump.x_line : USUAL_HEIGHT;
}

// The points that were found, by the way their cuts go.
struct POINT_LISTS {
  OWNED_DLIST<CHOP_PT> up, down;
  OWNED_DLIST<CHOP_PT> made;  // opposite a point that had no partner

  DLIST<CHOP_PT>& of(const CHOP_PT& chop) { return chop.direction == 1 ? down : up; }
};

void score_all(const CHOP_JOB& job, DLIST<CHOP_PT>& list) {
  for (CHOP_PT* chop : list) chop_pt_score_geometry(*chop, job.scale);
}
void score_all(const CHOP_JOB& job) {
  visit_chops(job, [&job](CHOP_PT& chop) { chop_pt_score_geometry(chop, job.scale); });
}

// Pairs go first, so that what is left looks for partners among itself.
void pair_points(const CHOP_JOB& job, DLIST<CHOP_PT>& found, POINT_LISTS& lists) {
  pair_chops_in_window(job.outline.box, found, job.scale);
  drop_short_pairs(found, job.scale.unit);
  const auto sort_out = [&](bool all) {
    // A point changes lists but not its place in memory, so is_paired still holds for its partner
    // further on. remove already moves the iterator to the next point.
    for (DLIST_ITERATOR<CHOP_PT> at(found); *at;) {
      if (all || is_paired(**at)) {
        CHOP_PT* chop = at.remove();
        lists.of(*chop).append_at_end(chop);
      } else {
        ++at;
      }
    }
  };
  sort_out(false);
  score_all(job, found);
  // This starts from a partner that is already set and replaces it only by a cheaper one, so a
  // choice that was not returned may outlast the second round.
  pair_chops_in_window(job.outline.box, found, job.scale);
  score_all(job, found);
  sort_out(true);
}

// A corner may face a smooth edge: its cut ends there, at a point of its own.
void add_opposite_points(const CHOP_JOB& job, POINT_LISTS& lists) {
  constexpr f32 REACH = 0.2f;
  // A unit of 24 gives 4.8, cut to 4: places up to 4 columns to either side of a corner are tried.
  const auto reach = static_cast<i32>(static_cast<f32>(job.scale.unit) * REACH);
  find_opposite_chops(job, reach, 1, lists.up, lists.down, lists.made);
  find_opposite_chops(job, reach, -1, lists.down, lists.up, lists.made);
  // The link of a new point becomes its partner, and the corner it led to loses one incoming link.
  // This waits for the searches, which may still move or delete new points, and resolve_next_links
  // relies on it.
  for (CHOP_PT* chop : lists.made) {
    chop_pt_tangents(*chop, job.scale.unit);
    chop->partner = chop->next_chop;
    chop->partner_cost = chop->next_cost;
    if (chop->next_chop) --chop->next_chop->incoming;
    chop->next_chop = nullptr;
    chop->next_cost = 0;
  }
  resolve_next_links(lists.up, lists.made, job.scale);
  resolve_next_links(lists.down, lists.made, job.scale);
}

void give_points_to_outlines(const CHOP_JOB& job, POINT_LISTS& lists) {
  for (DLIST<CHOP_PT>* list : {&lists.up, &lists.down, &lists.made})
    while (CHOP_PT* chop = list->pop_front()) chop->outline->chops.push_front(chop);
  for (POLY_STEP* rim : job.rims) rim->chops.sort(compare_chop_index);
}

// Cuts that would leave the ink at one of their ends, or that share their end with a better one.
void check_cut_directions(const CHOP_JOB& job) {
  visit_chops(job, [](CHOP_PT& chop) {
    const CHOP_PT* partner = chop.partner;
    if (chop_pt_test_flag(chop, CHOP_PT::DROPPED) || !partner || partner->position == chop.position) return;
    const auto ink_side = [](const CHOP_PT& end) {
      return poly_test_flag(*end.outline, POLY_INVERSE) != is_hole(*end.outline);
    };
    const I2COORD d = partner->position - chop.position;
    const CHOP_PT* back = partner->partner;
    // Both ends must lead into ink, the second with the way reversed. The last test finds a
    // partner that has chosen another point on its own spot.
    if (chop_pt_cut_inside(chop, ink_side(chop), d) && chop_pt_cut_inside(*partner, ink_side(*partner), -d) &&
        !(back && back != &chop && back->position == partner->position))
      return;
    // Only this end lets go. In a whole pair the other end fails at its own turn, as the two tests
    // are the same with the ends exchanged.
    chop_pt_set_flag(chop, CHOP_PT::DROPPED);
    chop.partner = nullptr;
  });
}

void measure_chains(const CHOP_JOB& job) {
  for (CHOP_PT* chop : job.outline.chops) {
    // Takes only the outer end of a chain of two cuts or more. measure_overhangs ran before the
    // chains were linked, so their ends need new values; single cuts keep theirs.
    if (chop->next_chop || !is_paired(*chop) || !chop->partner->next_chop) continue;
    CHOP_PT* end = chop_chain_end(*chop);
    if (!end) continue;
    chop->next_cost = chain_overhang(*chop, end);
    end->next_cost = chain_overhang(*end, chop);
    chop_pt_score_geometry(*chop, job.scale);
  }
}

void score_by_model(const CHOP_JOB& job) {
  if (!chop_model_loaded(chop_model())) return;
  const LETTER_REC* letter = job.clump.letters.front();
  const CHOICE* known = letter ? letter->candidates.front() : nullptr;
  const CHOICE top = known ? *known : choice_init(CHOICE::CSEL, 0, CODE_REJECT);
  for (CHOP_PT* chop : job.outline.chops) chop_pt_score(*chop, top, job.scale);
}

// Two groups may hold both ends of two cuts: the better one stays.
void drop_double_cuts(const CHOP_JOB& job) {
  const DLIST<CHOP_PT>& list = job.outline.chops;
  const auto is_selected = [](const CHOP_PT& chop) {
    return chop.partner && chop_pt_test_flag(chop, CHOP_PT::SELECTED);
  };
  for (CHOP_PT* a : list) {
    if (!is_selected(*a)) continue;
    for (CHOP_PT* b = list.get_next(a); b && b->group == a->group; b = list.get_next(b)) {
      if (!is_selected(*b) || a->partner->outline != b->partner->outline || a->partner->group != b->partner->group)
        continue;
      // The higher value stays, and of equals the later point. Discarding only changes flags, so
      // the walk through the list can go on, and a discarded point is no longer selected when it
      // is met again.
      if (b->value < a->value) {
        if (!b->next_chop) discard_chain(*b);
      } else {
        if (!a->next_chop) discard_chain(*a);
        break;
      }
    }
  }
}

}  // namespace

void compute_chop_boxes(const CHOP_JOB& job) {
  for (POLY_STEP* rim : job.rims) {
    if (rim->chops.empty()) continue;
    // The steps before the first point belong to the last one, as the outline is a ring. With
    // points at 2 and 6 of 10 steps, the first box holds steps 2 to 6, the second 6 to 9 and 0 to
    // 2.
    CHOP_PT *current = rim->chops.back(), *next = rim->chops.front();
    const CHOP_PT* last = current;
    current->box = I2BOX(current->position, current->position);
    i32 i = 0;
    for_each_step(*rim, [&](i32 x, i32 y, int) {
      const I2COORD at{static_cast<i16>(x), static_cast<i16>(y)};
      current->box |= at;
      // Needs the points in rising index. Of several at one index, all but the last keep a box of
      // a single place.
      for (; next && next->index == i; next = rim->chops.get_next(next)) {
        if (next != last) next->box = I2BOX(at, at);  // the last one's began at the chain's start
        current = next;
      }
      ++i;
    });
  }
}

void measure_overhangs(const CHOP_JOB& job) {
  for (CHOP_PT* chop : job.outline.chops) chop->next_cost = chain_overhang(*chop, chop_chain_end(*chop));
}

namespace {

CHOP_JOB job_for(POLY_STEP& outline, I2COORD slant, const CLUMP& clump) {
  CHOP_JOB job{clump, outline, {small_letter_height(clump), slant}, {&outline}};
  for (POLY_BASE* child : outline.children)
    if (POLY_STEP* hole = as_outline(child)) job.rims.push_back(hole);
  return job;
}

// Finds cuts between corners of the outline, near the places if there are any. False when it has too many of these to
// be a letter.
bool find_corner_cuts(const CHOP_JOB& job, const std::optional<CUT_PLACES>& places) {
  constexpr f32 LEAST_LEDGE = 0.125f;
  OWNED_DLIST<CHOP_PT> found;
  // A unit of 20 gives 2.5, cut to 2, so a ledge counts from 3 pixels on.
  find_run_chops(job, static_cast<i32>(static_cast<f32>(job.scale.unit) * LEAST_LEDGE), found);
  // Counts before keep_near thins the points out. None has reached an outline yet, and the caller
  // then adds no seams either.
  if (found.size() > MOST_POINTS) return false;
  if (places) places->keep_near(found, job.scale.unit);
  for (CHOP_PT* chop : found) chop_pt_tangents(*chop, job.scale.unit);
  POINT_LISTS lists;
  pair_points(job, found, lists);
  add_opposite_points(job, lists);
  give_points_to_outlines(job, lists);

  compute_chop_boxes(job);
  measure_overhangs(job);
  check_cut_directions(job);
  find_bridges(job);
  score_all(job);
  group_chops(job);
  link_hole_chains(job);
  link_same_outline_chains(job);
  measure_chains(job);
  score_by_model(job);

  select_group_cuts(job);
  check_chain_discards(job);
  drop_double_cuts(job);
  accept_cuts(job);
  drop_dead_chops(job);
  // Points and links may have gone since the first time, which can change where a chain ends.
  measure_overhangs(job);
  mark_accepted_cuts(job);
  keep_accepted_cuts(job);
  return true;
}

void show_chops(const CLUMP& clump) {
  for (const POLY_STEP* outline : clump.outlines)
    for (const CHOP_PT* chop : outline->chops)
      if (debug_window_active_in_focus(vectchop_window, chop->position))
        debug_window_printf_at(vectchop_window, &chop->position, "%s\n", chop_pt_string(*chop).c_str());
}

}  // namespace

void vectchop_outline(POLY_STEP& outline, I2COORD slant, const CLUMP& clump) {
  if (!outline.chops.empty()) return;
  const CHOP_JOB job = job_for(outline, slant, clump);

  // Most letters stand alone, and nothing else need be done for them.
  const std::optional<CUT_PLACES> places = find_cut_places(job);
  // No value means that the network could not tell, and corners alone decide. An empty one means
  // that it sees letters meet nowhere.
  if (places && places->empty()) return;

  if ((!places || places->may_lead_by_corners()) && !find_corner_cuts(job, places)) return;
  if (places) places->add_seams(job);
  for (POLY_STEP* rim : job.rims) rim->chops.sort(compare_chop_index);
  check_outline_chops(outline);
}

void vectchop_blob(CLUMP& clump) {
  if (clump_test_flags(clump, CLUMP::ROW_RUN)) return;
  const I2COORD slant = clump_slant(clump);
  for (POLY_STEP* outline : clump.outlines) vectchop_outline(*outline, slant, clump);
  if (LETTER_REC* letter = clump.letters.front()) letter_chop_stats(*letter);
  if (vectchop_window.shows()) show_chops(clump);
}

void postpone_cuts(const CLUMP& clump) {
  if (clump_test_flags(clump, CLUMP::ROW_RUN)) return;
  for (POLY_STEP* outline : clump.outlines) outline->chops_postponed = outline->chops.empty();
}

void find_postponed_cuts(CLUMP& clump) {
  bool any = false;
  for (POLY_STEP* outline : clump.outlines) {
    // The mark is cleared before the search, so an outline that yields no cut is not searched
    // again by the next call.
    if (!std::exchange(outline->chops_postponed, false)) continue;
    vectchop_outline(*outline, clump_slant(clump), clump);
    any = true;
  }
  if (any && vectchop_window.shows()) show_chops(clump);
  LETTER_REC* letter = any ? clump.letters.front() : nullptr;
  if (letter) letter_chop_stats(*letter);
}

bool letters_surely_meet(CLUMP& clump) {
  if (clump_test_flags(clump, CLUMP::ROW_RUN)) return false;
  const I2COORD slant = clump_slant(clump);
  // Stops at the first sure outline. One that the network cannot judge counts as no.
  return std::ranges::any_of(clump.outlines, [&](POLY_STEP* outline) {
    const std::optional<CUT_PLACES> places = find_cut_places(job_for(*outline, slant, clump));
    return places && places->is_sure();
  });
}

}  // namespace zenk
