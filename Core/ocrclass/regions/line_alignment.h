// How the text lines of a region are aligned.
#pragma once

namespace zenk {

struct POLY_REGN;

// Sets the region's margins and its `alignment` from pairs of lines that stand one below the other.
void region_line_metrics(POLY_REGN& region);

}  // namespace zenk
