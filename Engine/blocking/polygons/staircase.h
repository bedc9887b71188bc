// The outline around bands that lie below each other: down along their left sides, and up along the right ones.
#pragma once

#include <vector>

#include "Core/ocrclass/records/region.h"
#include "host/base/types.h"

namespace zenk {

struct CoverageBand {
  i32 y0 = 0, y1 = 0;  // rows
  i32 lo = 0, hi = 0;  // columns
};
using COVERAGE = std::vector<CoverageBand>;  // from top to bottom, without gaps

// Enters one side of something in the rows between two y, in either order: the bands there reach to x at least. With
// `strict` it is a right side, and must not lie left of what is there: then that band and those below it go, and the
// answer is false.
bool x_coverage_add(COVERAGE& bands, i32 y_a, i32 y_b, i32 x, bool strict);

// A band lower than this makes no notch, unless it is the first or the last one.
inline constexpr i32 LOW_BAND = 10;  // pixels

// How deep a low band may cut: to the column that its neighbours leave it, as the corner between them has it.
enum class LOW_BANDS { FILLED, AS_NEXT };
void set_staircase(POLY_REGN& region, const COVERAGE& bands, LOW_BANDS low_bands);

}  // namespace zenk
