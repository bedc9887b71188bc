// Clumps that are pieces of the page's rule lines: dashes inside a line's band, and what a line runs through.
#pragma once

#include "Core/ocrclass/records/region.h"
#include "host/page/page.h"

namespace zenk {

// Takes them out of the region and marks their outlines as parts of a line. Without a page, or without lines: nothing.
void mark_line_part_clumps(POLY_REGN& region, const CPage* page);

}  // namespace zenk
