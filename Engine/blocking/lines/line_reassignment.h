// The later passes of line making: once the skew is known, every clump is assigned anew.
#pragma once

#include <span>

#include "Engine/blocking/records/region_blocking.h"
#include "host/base/types.h"

namespace zenk {

// Measures the skew, merges lines that lie on each other, and assigns all clumps to the lines that are left. What fits
// none stays outside. Returns the page's skew; for the arguments see estimate_skew.
f64 assign_second(std::span<POLY_REGN* const> regions, const f64* hint, f64 first_estimate);

// Takes away lines without letters close to a line of twice their height, which gets what stands at its letters.
void fold_interloper_lines(std::span<POLY_REGN* const> regions);

// Lets the clumps that are left start lines, and brings all lines into order. What no line takes goes to the region's
// reference_clumps.
void assign_third(std::span<POLY_REGN* const> regions);

}  // namespace zenk
