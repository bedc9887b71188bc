// Cuts text lines where the letters change size: a heading that runs on as body text, or columns set in two sizes.
//
// Goes by the readings of letters, which tell an "x" from a capital. Where nobody has read them yet, those of lines
// that may have two sizes are read for this alone, and forgotten.
#pragma once

#include <span>

#include "Engine/blocking/records/blocking_job.h"
#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

// Looks at regions whose sublines are not done; with `one_line_regions` only at those of one line. Without a glimpse
// only letters that were read count.
void split_sublines_by_size(std::span<POLY_REGN* const> text_regions, const LETTER_GLIMPSE& glimpse,
                            bool one_line_regions);

}  // namespace zenk
