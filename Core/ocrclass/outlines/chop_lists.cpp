/*
 * Keeps the links between the points of cuts in step with the chains they stand on. A cut runs
 * from a point over `partner` to the other side, then over that point's `next_chop` to the next
 * stroke, until that link is null. After a chain has changed, the points are first found again by
 * position, then each cut is followed along its links, and what fails gets the flag DROPPED.
 * Marking and deleting are separate steps, so that the links can still be followed while cuts are
 * judged.
 */
#include "Core/ocrclass/outlines/chop_lists.h"

#include <algorithm>
#include <vector>

#include "host/base/log.h"

namespace zenk {

namespace {

// No cut crosses so many strokes; links that run in a circle end here.
constexpr int MAX_CUTS = 1000;

bool is_dropped(const CHOP_PT& chop) { return chop_pt_test_flag(chop, CHOP_PT::DROPPED); }
bool is_mutual(const CHOP_PT& chop) { return chop.partner && chop.partner->partner == &chop; }
bool is_whole(const CHOP_PT& chop) { return !is_dropped(chop) && is_mutual(chop) && !is_dropped(*chop.partner); }

// Does not go below a node that is no outline.
template <class VISIT>
void visit_outlines(POLY_STEP& root, VISIT&& visit) {
  poly_tree_visit(root, [&](POLY_BASE& node) {
    POLY_STEP* outline = as_outline(&node);
    if (outline) visit(*outline);
    return outline != nullptr;
  });
}

// Whether partners of the outline's points may lie on the other one.
bool may_partner(const POLY_STEP& outline, const POLY_STEP& other, bool with_parent) {
  if (&other == &outline) return true;
  if (!with_parent) return other.parent == &outline;
  // Without the test for a parent, two outlines that both have none would pass as siblings.
  return outline.parent && (&other == outline.parent || other.parent == outline.parent);
}

// Follows the cut from `start` in one direction only; the other direction is covered when the
// partner of `start` is checked in its turn.
bool cut_is_whole(const POLY_STEP& outline, const CHOP_PT& start, bool with_parent) {
  const CHOP_PT* chop = &start;
  const POLY_STEP* reached = start.outline;
  for (int cuts = 0; chop; ++cuts) {
    // A `next_chop` must lie on the outline that the partner before it has reached.
    if (cuts == MAX_CUTS || !is_whole(*chop) || chop->outline != reached) return false;
    reached = chop->partner->outline;
    if (!may_partner(outline, *reached, with_parent)) return false;
    chop = chop->partner->next_chop;
  }
  return true;
}

void drop_cut(CHOP_PT* chop) {
  for (int cuts = 0; chop && cuts < MAX_CUTS; ++cuts) {
    chop_pt_set_flag(*chop, CHOP_PT::DROPPED);
    // A partner that does not point back may belong to another cut, so the marking ends here.
    if (!is_mutual(*chop)) return;
    chop_pt_set_flag(*chop->partner, CHOP_PT::DROPPED);
    chop = chop->partner->next_chop;
  }
}

// Each point stands where its number says, or nowhere.
void check_places(POLY_STEP& outline, DLIST<CHOP_PT>& points) {
  // Needs the points sorted by index, since chain and list are passed through once, side by side.
  CHOP_PT* chop = points.front();
  i32 i = 0;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    for (; chop && chop->index == i; chop = points.get_next(chop))
      if (chop->position.x != x || chop->position.y != y) chop_pt_set_flag(*chop, CHOP_PT::DROPPED);
    ++i;
  });
  // What is left has a number outside the chain.
  for (; chop; chop = points.get_next(chop)) chop_pt_set_flag(*chop, CHOP_PT::DROPPED);
}

// So many steps went, no matter where.
void find_places(POLY_STEP& outline, DLIST<CHOP_PT>& points, i32 removed) {
  std::vector<I2COORD> places(static_cast<std::size_t>(outline.count));
  I2COORD* place = places.data();
  for_each_step(outline, [&](i32 x, i32 y, int) { *place++ = {static_cast<i16>(x), static_cast<i16>(y)}; });

  i32 reached = 0;  // the points keep their order
  for (CHOP_PT* chop : points) {
    const i32 last = std::min(chop->index, outline.count - 1);
    // A point can only have moved towards the start: with index 40 and 6 steps removed, places 34
    // to 40 are searched, but none before the place of the last point found.
    i32 i = std::max(reached, chop->index - removed);
    while (i <= last && places[i] != chop->position) ++i;
    if (i <= last)
      chop->index = reached = i;
    else
      chop_pt_set_flag(*chop, CHOP_PT::DROPPED);
  }
}

}  // namespace

void outline_sort_chops(POLY_STEP& outline, DLIST<CHOP_PT>& points, i32 removed) {
  if (points.empty()) return;
  if (outline.count > 0) {
    points.sort(compare_chop_index);
    if (removed == 0)
      check_places(outline, points);
    else
      find_places(outline, points, removed);
    for (CHOP_PT* chop : points) chop->outline = &outline;
  }
  outline.chops.append_list(points);
  outline.chops.sort(compare_chop_pts);
}

void segment_check_chop_partners(POLY_STEP& outline, bool with_parent) {
  // Marks broken pairs first, so that the walks below find these marks wherever they meet them.
  visit_outlines(outline, [](POLY_STEP& piece) {
    for (CHOP_PT* chop : piece.chops)
      if (!is_whole(*chop)) chop_pt_set_flag(*chop, CHOP_PT::DROPPED);
  });
  visit_outlines(outline, [&](POLY_STEP& piece) {
    // `with_parent` concerns the topmost outline alone; those below it have their parent within
    // this tree.
    const bool parent_counts = with_parent || &piece != &outline;
    for (CHOP_PT* chop : piece.chops) {
      if (cut_is_whole(piece, *chop, parent_counts)) continue;
      drop_cut(chop);
      // The first call goes ahead over the partner, this one goes the other way, so that both
      // directions are marked.
      drop_cut(chop->next_chop);
    }
  });
}

// Run segment_check_chop_partners before this: only marked points go, and it is what extends a
// mark to the rest of the cut.
void outline_tree_drop_chops(POLY_STEP& outline) {
  visit_outlines(outline, [](POLY_STEP& piece) {
    for (DLIST_ITERATOR<CHOP_PT> at(piece.chops); *at;) {
      if (is_dropped(**at))
        delete at.remove();
      else
        ++at;
    }
  });
}

void outline_chops_unlink(POLY_STEP& outline) {
  visit_outlines(outline, [](POLY_STEP& piece) {
    for (CHOP_PT* chop : piece.chops) chop->copy = nullptr;
  });
}

void check_outline_chops(const POLY_STEP& outline) {
  constexpr int WARNING = 2;
  if (!log_enabled(WARNING)) return;
  const auto report = [](const char* what, const CHOP_PT& chop, const I2BOX& box) {
    ZENK_LOG(LOG_GENERAL, WARNING, "%s chop at (%d,%d) on outline at (%d,%d)->(%d,%d)\n", what, chop.position.x,
             chop.position.y, box.x0, box.y0, box.x1, box.y1);
  };
  poly_tree_visit(outline, [&](const POLY_BASE& node) {
    const POLY_STEP* piece = as_outline(&node);
    if (!piece) return false;
    for (const CHOP_PT* chop : piece->chops) {
      if (!is_mutual(*chop)) report("Non-mutual", *chop, piece->box);
      if (chop->outline != piece) report("Incorrect outline on", *chop, piece->box);
      if (chop->partner && chop->partner->outline && !may_partner(*piece, *chop->partner->outline, true) &&
          !may_partner(*piece, *chop->partner->outline, false))
        report("Incorrect partner outline on", *chop, piece->box);
      // Two points joined by `next_chop` must name each other and share one outline.
      if (chop->next_chop && (chop->next_chop->next_chop != chop || chop->next_chop->outline != piece))
        report("Incorrect nextchop on", *chop, piece->box);
    }
    return true;
  });
}

}  // namespace zenk
