// Student's tests, at fixed quantiles, of values that spread by at least `least_sd`.
#pragma once

#include "Core/ocrclass/characters/font_statistics.h"
#include "host/base/types.h"

namespace zenk {

// Whether two samples share a mean: 1 yes, 0 undecided, -1 no.
int fontmgr_t_test_two(const FONT_MEASURE& a, const FONT_MEASURE& b, f32 least_sd);
// How a new value fits a sample: from 2, well inside, to -2, clearly outside.
int fontmgr_t_test_value(const FONT_MEASURE& sample, f32 value, f32 least_sd);

// A value's distance in units of the test's limit; beyond 1 it lies outside. `freedom`: samples less one or two.
enum class QUANTILE { Q90, Q975, Q995 };
f32 t_quantile(QUANTILE quantile, i32 freedom);
inline constexpr f32 FIXED_QUANTILE = 2.06f;  // where the number of samples does not count

}  // namespace zenk
