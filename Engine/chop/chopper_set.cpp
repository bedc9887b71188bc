/*
 * Turns the proposals of the cut finders into divided clumps. chopper_run asks chopper_find_cut
 * for a cut and the single-clump letter that takes it, shows the outcome in the debug window, and
 * then has that letter's clump cut in two. chopper_find_cut asks the finder again after a proposal
 * that fits no clump, until one fits, none comes, or the same place comes twice running. The
 * constructor of the set gives each slot a window, which chopper_run reads without a null test.
 */
#include "Engine/chop/chopper_set.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "Core/debug/debug_windows.h"
#include "Core/debug/shown_letter.h"
#include "Core/ocrclass/letters/clump_cutting.h"
#include "Core/ocrclass/letters/letter_image.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/chop/chain_chopper.h"
#include "Engine/chop/column_chopper.h"
#include "Engine/chop/separation_chopper.h"
#include "thresholds/startup.h"

namespace zenk {

namespace {

// Cuts must stay so far inside a clump, or they only shave it.
i32 edge_margin(const CHOPPER& chopper, const LETTER_REC& letter) {
  constexpr i32 LEAST = 2, SMALL = 20, STEP = 10;
  if (chopper.mode & CHOPPER::NO_MARGIN) return 0;
  // A letter up to 29 high gets 2; one 50 high gets 2 + 30 / 10 = 5.
  return LEAST + std::max(0, (letter.box.height() - SMALL) / STEP);
}

bool takes_cut(const I2BOX& box, const CHOP_CUT& cut, i32 margin) {
  const I2COORD a = cut.point, b = cut.point + cut.vector;
  const auto within = [margin](i32 lo, i32 p, i32 q, i32 hi) {
    return lo + margin < std::min(p, q) && std::max(p, q) < hi - margin;
  };
  const bool across = within(box.x0, a.x, b.x, box.x1), along = within(box.y0, a.y, b.y, box.y1);
  const i32 width = std::abs(cut.vector.x), height = std::abs(cut.vector.y);
  // An upright cut needs only its column inside the margins, so its ends may lie above or below
  // the box; a level cut needs only its row. With x0 = 10, x1 = 40 and a margin of 2, columns 13
  // to 37 pass.
  if ((width == 0 && across) || (height == 0 && along)) return true;
  return box.contains(a) && box.contains(b) && ((width <= height && across) || (width >= height && along));
}

LETTER_REC* letter_that_takes(const LETTER_REC& letter, const DLIST<CLUMP>& clumps, const CHOP_CUT& cut, i32 margin) {
  for (const CLUMP* clump : LETTER_CLUMPS(letter, clumps))
    if (takes_cut(clump->box, cut, margin)) return letter_first_main(clump->letters);
  return nullptr;
}

bool same_place(const CHOP_CUT& a, const CHOP_CUT& b) { return a.point == b.point && a.vector == b.vector; }

void show_cut(const CHOPPER& chopper, LETTER_REC& letter, const DLIST<CLUMP>& clumps, const FOUND_CUT& found) {
  if (!debug_window_active(*chopper.window, &letter.box)) return;
  debug_window_show_list(*chopper.window, letter, clumps, letter.candidates, {.name = chopper.name});
  if (found.letter) debug_window_line(*chopper.window, &letter.box, 0, found.cut.point, found.cut.vector);
}

ProcessObject<CHOPPER_SET> process_set;

}  // namespace

CHOPPER_SET& chopper_set() { return process_set.get(); }

CHOPPER_SET::CHOPPER_SET() {
  // STAGE_NOCHOP keeps this window. The assignments below replace whole slots, so each must name a
  // window again.
  for (CHOPPER& chopper : choppers) chopper.window = &null_debug_window;
  choppers[STAGE_PCHOP] = {.name = "pchop", .mode = CHOPPER::NO_MARGIN, .window = &pchop_window};
  choppers[STAGE_SEPCHOP] = {
      .name = "sepchop", .window = &sepchop_window, .find_on_outlines = sepchop_find, .apply_cut = sepchop_apply};
  choppers[STAGE_VECCHOP] = {
      .name = "vecchop", .window = &vecchop_window, .find_on_outlines = vecchop_find, .apply_cut = vecchop_apply};
  choppers[STAGE_VPCHOP] = {.name = "vpchop", .window = &vpchop_window, .find_on_image = vpchop_find};
}

FOUND_CUT chopper_find_cut(CHOPPER& chopper, LETTER_REC& letter, const DLIST<CLUMP>& clumps, const POLY_REGN& region) {
  const i32 margin = edge_margin(chopper, letter);
  std::optional<CHOP_CUT> missed;
  while (true) {
    std::optional<CHOP_CUT> cut;
    if (chopper.find_on_image)
      cut = chopper.find_on_image(letter, letter_render_pixels(letter, clumps, {1, 1, 1, 1}), clumps, region);
    else if (chopper.find_on_outlines)
      cut = chopper.find_on_outlines(letter, clumps);
    if (!cut) return {};
    // A letter of one clump takes the cut with no margin test; the margin only decides between
    // several clumps.
    LETTER_REC* taker = letter.clump_count == 1 ? &letter : letter_that_takes(letter, clumps, *cut, margin);
    if (taker) return {taker, std::move(*cut)};
    // A finder that does not move on would find the same again for ever.
    if (missed && same_place(*missed, *cut)) return {};
    missed = std::move(cut);
  }
}

LETTER_PAIR chopper_run(CHOPPER& chopper, LETTER_REC& letter, DLIST<CLUMP>& clumps, POLY_REGN& region) {
  if (*chopper.window->level == CDM_DISABLE) return {};
  FOUND_CUT found = chopper_find_cut(chopper, letter, clumps, region);
  // This must come before the cut is applied, which moves found.cut away and changes the clump. A
  // search without result is shown too.
  show_cut(chopper, letter, clumps, found);
  if (!found.letter) return {};
  // found.letter has a single clump even when `letter` has several, so the first one is the one to
  // cut.
  CLUMP& clump = *found.letter->first_clump;
  CLUMP* beyond = chopper.apply_cut ? chopper.apply_cut(clump, std::move(found.cut), clumps)
                                    : clump_split(clump, found.cut.point, found.cut.vector, clumps);
  if (!beyond) return {};
  return {letter_first_main(clump.letters), letter_first_main(beyond->letters)};
}

}  // namespace zenk
