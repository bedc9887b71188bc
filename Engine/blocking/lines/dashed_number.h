// The number of a typed page that stands between two dashes: "- 2 -".
//
// It stands alone, above the text. By itself its figure looks like a mark, and each dash like dirt.
#pragma once

#include <span>

#include "Core/ocrclass/records/clump.h"
#include "host/base/geometry.h"

namespace zenk {

// How far a dash is from the figures at most, in their heights.
constexpr i32 DASH_GAP = 2;

// Whether a stroke beside figures of that box is such a dash, and nothing higher or longer.
bool is_dash_beside(const I2BOX& dash, const I2BOX& figures);
// Whether the clumps, from left to right, are such a number, whose figures have heights between these.
bool is_dashed_number(std::span<const CLUMP* const> row, f64 least_height, f64 most_height);

}  // namespace zenk
