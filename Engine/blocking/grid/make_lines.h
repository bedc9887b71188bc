// Makes text lines out of the clumps of regions, and measures how far the page lies askew.
//
// What is much smaller or larger than a region's text waits aside. The rest goes to lines from left to right, following
// their slope; then the slope is known, and all clumps are assigned anew.
#pragma once

#include <span>

#include "Engine/blocking/records/grid_result.h"
#include "Engine/blocking/records/region_blocking.h"
#include "host/base/types.h"

namespace zenk {

// The lines own the clumps afterwards; those that no line takes go to reference_clumps. Returns the page's skew, dy /
// dx.
f64 MakeLines(std::span<POLY_REGN* const> regions, i32 x_resolution, const f64* skew_hint = nullptr);

}  // namespace zenk
