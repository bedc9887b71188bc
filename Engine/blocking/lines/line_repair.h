// Another look at lines once they have baselines and x-heights: pieces of one line that were taken for two are brought
// together.
#pragma once

#include <span>

#include "Engine/blocking/lines/line_folding.h"
#include "Engine/blocking/records/region_blocking.h"
#include "host/base/types.h"

namespace zenk {

// Returns the number of repairs. Lines that changed need their levels anew (SUBLINES_DONE is cleared).
i32 line_repair(std::span<POLY_REGN* const> regions, const BASELINE_FITTER& fit_baseline = {});
// The same of one region whose letters have been counted.
i32 repair_region_lines(POLY_REGN& region, const BASELINE_FITTER& fit_baseline);

// What is to be done with two lines of a region, the first of which stands ahead in its list. Letters that move get a
// flag that says where they stood: CLUMP::STOOD_LOWER or STOOD_HIGHER.
enum class PAIR_VERDICT {
  LEAVE,
  FOLD,              // the second line into the first
  LOWER_TO_FIRST,    // all of the second one's clumps, which stand lower, go to the first line
  HIGHER_TO_FIRST,   // the same for clumps that stand higher
  LOWER_TO_SECOND,   // the first one's clumps
  HIGHER_TO_SECOND,  //
  SOME_TO_FIRST,     // those that stand close to the letters there
  SOME_TO_SECOND,
};

// How far the first line reaches into the second one at x, with descenders and capitals.
f64 line_pair_overlap(f64 x, const BK_LINE& a, const BK_LINE& b, const BK_REGN& text);
PAIR_VERDICT line_pair_verdict(f64 overlap, const BK_LINE& a, const BK_LINE& b, const BK_REGN& text);

}  // namespace zenk
