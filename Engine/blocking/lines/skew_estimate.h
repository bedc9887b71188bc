// How far the page and each of its regions lie askew, by the slopes of their lines.
#pragma once

#include <span>

#include "Engine/blocking/records/region_blocking.h"
#include "host/base/types.h"

namespace zenk {

inline constexpr i32 LEAST_RUN = 300;  // pixels; a shorter line does not tell its slope

// Gives every region whose sublines are not done its skew, and fits its lines with that. Returns the page's: the hint
// when there is one (not null), else what the lines say, or `first_estimate` when they are all short. Slopes are dy /
// dx.
f64 estimate_skew(std::span<POLY_REGN* const> regions, const f64* hint, f64 first_estimate);

}  // namespace zenk
