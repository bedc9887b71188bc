/*
 * Cuts clumps of joined letters apart, line by line, before reading. chop_line puts off the cuts
 * of each clump and hands those that look too wide to vectchop_cut_clump, which cuts at the sure
 * chain nearest to the middle and then does the same with both pieces until no sure chain is left
 * or a cut fails. After all lines the gaps are reset, as cutting changes what stands beside them.
 */
#include "Engine/blocking/letter_preparation.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/letters/clump_cutting.h"
#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/clump_slant.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/blocking/baselines/baseboxes.h"
#include "Engine/blocking/lines/line_clump_links.h"
#include "Engine/chop/chain_chopper.h"
#include "Engine/chop/chop_point_finder.h"
#include "thresholds/blocking_thresholds.h"

namespace zenk {

namespace {

// --- Cutting ---

// The sure chain nearest to the clump's middle, or null.
CHOP_PT* middle_chain(CLUMP& clump) {
  // Has to run first: it finds the chops that the loop goes through.
  find_postponed_cuts(clump);
  const i32 middle = (clump.box.x0 + clump.box.x1) / 2;
  CHOP_PT* nearest = nullptr;
  i32 least = 0;
  for (const POLY_STEP* outline : clump.outlines)
    for (CHOP_PT* chop : outline->chops) {
      const i32 distance = std::abs(chop->position.x - middle);
      if (!is_chain_start(*chop) || !chop_pt_test_flag(*chop, CHOP_PT::SURE) || (nearest && distance >= least))
        continue;
      nearest = chop, least = distance;
    }
  return nearest;
}

// Cuts the clump, and then its pieces, at all sure chains. A clump follows it in the line.
void vectchop_cut_clump(CLUMP& clump, LINE_REC& line) {
  CHOP_PT* const start = middle_chain(clump);
  POLY_BASE* const parent = start ? clump.outlines.front()->parent : nullptr;
  // All outlines must hang under one parent, since the pieces are installed in that parent's
  // children.
  if (!parent ||
      std::ranges::any_of(clump.outlines, [parent](const POLY_STEP* outline) { return outline->parent != parent; }))
    return;
  DLIST<CLUMP>& clumps = blocking_of(line).clumps;
  OWNED_DLIST<CHOP_PT> chain;
  copy_chop_chain(*start, chain);
  TRIAL_PIECES pieces;
  const std::optional<PIECE_PAIR> cut = clump_cut_at_chops(clump, chain, clump_slant(clump), clumps, pieces);
  if (!cut) return;
  for (CLUMP* piece : {cut->left, cut->right}) {
    piece->line_link = &blocking_of(line);
    clump_adjust_baseline(*piece, line);
  }
  line_install_pieces(pieces, clump, clumps, parent->children, parent);
  vectchop_cut_clump(*cut->left, line);
  vectchop_cut_clump(*cut->right, line);
}

// Wider than a letter, and in a line that has levels.
bool may_hold_several(const CLUMP& clump) {
  constexpr f64 LEAST_SHAPE = 32;   // squared length by area
  constexpr f64 LEAST_WIDTH = 1.3;  // heights of small letters
  const f64 length = clump_length(clump);
  const i32 unit = clump.baseline - clump.x_line;
  // At a unit of 20 it takes a width of 26; a length of 200 around an area of 1000 passes too,
  // with 40000 above 32000.
  return unit != 0 && clump.box.width() >= LEAST_WIDTH * unit &&
         length * length > LEAST_SHAPE * std::abs(clump_area(clump));
}

void chop_line(LINE_REC& record) {
  BK_LINE& line = blocking_of(record);
  if (line.clumps.empty()) return;
  // An extra clump at the end gives the last one a follower too, which cutting relies on; it is
  // taken out again below.
  CLUMP* const end = space_clump_make(*line.clumps.back(), nullptr, 3).release();
  line.clumps.append_at_end(end);
  for (CLUMP *clump = line.clumps.front(), *next = nullptr; clump != end; clump = next) {
    // Taken before the cut, which replaces the clump; its pieces are cut by recursion and not
    // visited here.
    next = line.clumps.get_next(clump);
    postpone_cuts(*clump);
    if (blocking_run_preprechop && may_hold_several(*clump) && letters_surely_meet(*clump))
      vectchop_cut_clump(*clump, record);
  }
  line.clumps.unlink(end);
  delete end;
}

}  // namespace

void vectchop_regions(std::span<POLY_REGN* const> text_blocks) {
  for (POLY_REGN* region : text_blocks)
    for (LINE_REC* line : region->lines) {
      if (!line->bk_line) continue;
      chop_line(*line);
      report_progress(0);  // reading has yet to begin, but the host may stop it
      // Stopping leaves the gaps as they are, without the reset below.
      if (engine_state().cancelled()) return;
    }
  if (blocking_run_preprechop) reset_line_gaps(text_blocks);
}

}  // namespace zenk
