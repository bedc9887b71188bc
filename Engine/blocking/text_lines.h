// From the clumps of text regions to text lines with baselines and x-heights.
#pragma once

#include <span>

#include "Engine/blocking/records/blocking_job.h"

namespace zenk {

// Makes the lines of the job's text regions, and measures the page's skew (job.gradient). The regions keep their
// outlines; their letters stand in `clumps`, line by line, and know their lines.
void make_text_lines(BlockingJob& job);

// A picture of the lines for the developer, where the threshold zenk_show_page asks for it: letters in a frame whose
// colour changes from line to line, red where no line has taken them; baselines green, x-lines blue.
void show_text_lines(const char* title, const PIXELS& image, std::span<POLY_REGN* const> regions);

}  // namespace zenk
