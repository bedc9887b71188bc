// Cuts text lines where the next word stands on a baseline of its own: an answer that was typed above its label.
//
// Letters that hang or are raised make steps as well. So letters are read where a step shows between two words, and
// forgotten again: those that stand on the line must do so at two heights.
#pragma once

#include <span>

#include "Engine/blocking/records/blocking_job.h"
#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

// Looks at regions whose sublines are not done.
void split_lines_at_baseline_steps(std::span<POLY_REGN* const> text_regions, const LETTER_GLIMPSE& glimpse);

}  // namespace zenk
