// Decides what becomes of the pieces that waited beside a line while its baseline was fitted.
#pragma once

#include "Engine/blocking/records/blocking_job.h"
#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

// Letters and marks return to their line, flat pieces below it stay with its underlines, a letter far taller than the
// line gets a line of its own, and what has no place in it goes to the region's reference_clumps. Letters that touch
// those of the line below or above are cut from them. The lines have baselines and base boxes.
void restore_underlines(const BlockingJob& job, std::span<POLY_REGN* const> regions);

}  // namespace zenk
