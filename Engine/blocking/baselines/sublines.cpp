/*
 * Takes the text lines of the given regions from baseboxes to baselines and x-heights, in a fixed
 * order. Baseboxes come first because the cut by letter size walks them, and both cuts precede the
 * fit so that each part gets a baseline of its own. Flagged lines are refitted last, once the
 * x-heights are made.
 */
#include "Engine/blocking/baselines/sublines.h"

#include "Core/debug/debug_hooks.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/blocking/baselines/baseboxes.h"
#include "Engine/blocking/baselines/baseline_fit.h"
#include "Engine/blocking/baselines/baseline_refit.h"
#include "Engine/blocking/baselines/baseline_steps.h"
#include "Engine/blocking/baselines/subline_size_split.h"
#include "Engine/blocking/baselines/xheights.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "thresholds/blocking_thresholds.h"

namespace zenk {
namespace {

// The threshold forbids, allows or wants the split; it is not allowed where letters keep their rules.
bool splits_sizes(u32 flags) {
  return subline_size_split == 1 ? !(flags & DECOMP_WHOLE_LETTERS) : subline_size_split != 0;
}

}  // namespace

void make_sublines(const BlockingJob& job, std::span<POLY_REGN* const> text_regions, TEXT_SIZES& page_sizes) {
  if (engine_state().cancelled()) return;
  make_baseboxes(job, text_regions);
  show_page(3, "Make Basebox", "Fit Baselines", STAGE_KIND::SAME);
  if (splits_sizes(job.flags)) split_sublines_by_size(text_regions, job.glimpse, job.one_line_regions);
  split_lines_at_baseline_steps(text_regions, job.glimpse);
  fit_baselines(text_regions);
  show_page(3, "Fit Baselines", "Make Xheights", STAGE_KIND::SAME);
  // A cancel seen here leaves the lines cut and fitted but without x-heights, and `page_sizes` has
  // not been passed on to grow.
  if (engine_state().cancelled()) return;
  make_xheights(text_regions, page_sizes);
  refit_flagged_lines(text_regions);
}

}  // namespace zenk
