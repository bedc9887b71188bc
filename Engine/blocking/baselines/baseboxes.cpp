/*
 * Makes the base boxes of lines and fits the lines to them, and later renews the boxes where a
 * line has some. The first pass ends with the skew, estimated over all regions once their lines
 * are fitted. The later pass rebuilds boxes from a line's own clumps or from the region's, then
 * measures the baseline errors again.
 */
#include "Engine/blocking/baselines/baseboxes.h"

#include <unordered_set>

#include "Engine/blocking/baselines/baseline_fit.h"
#include "Engine/blocking/lines/line_baseboxes.h"
#include "Engine/blocking/lines/skew_estimate.h"
#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

void make_baseboxes(const BlockingJob& job, std::span<POLY_REGN* const> regions) {
  for (POLY_REGN* region : regions) {
    const BK_REGN& text = *blocking_of(*region);
    if (bk_regn_test_flag(text, BK_REGN::SUBLINES_DONE)) continue;
    i32 clumps = 0, slices = 0;
    for (LINE_REC* record : region->lines) {
      BK_LINE& line = blocking_of(*record);
      clumps += line.clumps.size();
      slices += bk_line_make_baseboxes(line, text.med_size, job);
      fit_straight(line, text.min_size, line.baseboxes.size());
    }
    region->joininess = clumps ? static_cast<f32>(slices) / static_cast<f32>(clumps) : 0;
  }
  estimate_skew(regions, nullptr, 0);
}

void rebuild_line_baseboxes(BK_LINE& line) {
  if (!line.baseboxes.empty()) bk_line_build_baseboxes(line);
}

void reset_line_gaps(std::span<POLY_REGN* const> regions) {
  for (POLY_REGN* region : regions) {
    // While words are read the letters stand in their region, and know their lines.
    std::unordered_set<const BK_LINE*> open;
    for (LINE_REC* record : region->lines) {
      BK_LINE& line = blocking_of(*record);
      if (line.baseboxes.empty()) continue;
      rebuild_line_baseboxes(line);
      // Without clumps of its own the line gets its boxes from the region's clumps that link to
      // it, in the next loop.
      if (line.clumps.empty()) open.insert(&line);
    }
    for (CLUMP* clump : region->clumps)
      if (open.contains(clump->line_link))
        if (auto basebox = basebox_by_levels(*clump)) clump->line_link->baseboxes.append_at_end(basebox.release());
    // This comes last, so that the errors are those of the renewed boxes.
    for (LINE_REC* line : region->lines)
      if (!blocking_of(*line).baseboxes.empty()) baseline_residual_mean(*line);
  }
}

}  // namespace zenk
