// The base boxes of all lines: made before the baselines are fitted, and made anew from the levels of their clumps once
// these are known.
#pragma once

#include <span>

#include "Engine/blocking/records/blocking_job.h"
#include "Engine/blocking/records/line_blocking.h"

namespace zenk {

// For all lines of regions whose sublines are not done. Fits these lines, and measures the skew of the page anew.
void make_baseboxes(const BlockingJob& job, std::span<POLY_REGN* const> text_regions);

// Both leave lines alone that have no base boxes.
void rebuild_line_baseboxes(BK_LINE& line);
void reset_line_gaps(std::span<POLY_REGN* const> text_regions);  // and the error of each baseline

}  // namespace zenk
