// From the clumps of text regions to text lines with baselines and x-heights.
#pragma once

#include "Engine/blocking/records/blocking_job.h"

namespace zenk {

// Makes the lines of the job's text regions, and measures the page's skew (job.gradient). The regions keep their
// outlines; their letters stand in `clumps`, line by line, and know their lines.
void make_text_lines(BlockingJob& job);

}  // namespace zenk
