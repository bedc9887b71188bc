// Takes underlines out of text lines, so that they do not disturb baselines.
#pragma once

#include <span>

#include "Engine/blocking/records/blocking_job.h"
#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

// Parks what hangs below a line in its `underlines`. An underline that touches letters is cut out of them: it becomes a
// part of the region (rule_parts), and the letters come back as clumps of their own.
void remove_underlines(BlockingJob& job, std::span<POLY_REGN* const> regions);

}  // namespace zenk
