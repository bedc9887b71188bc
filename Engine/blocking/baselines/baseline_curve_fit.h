// Bends a baseline through the feet of letters: cubic curves, least squares, split where the feet turn.
//
// Works on the letters of one baseline, from left to right. A letter's foot is the lower left corner of its box.
#pragma once

#include <span>

#include "Core/ocrclass/letters/line_piece.h"
#include "Core/ocrclass/records/baseline_curve.h"
#include "host/base/types.h"

namespace zenk {

using BASEBOXES = std::span<LineGapRecord* const>;

// Sets each letter's residual, its place along the segment, and returns the mean distance from it.
f64 segment_residual_mean(BASEBOXES letters, const CURVE_SEGMENT& segment);

// Fits segment `at` of the curve, and makes more of it while its feet lie `tolerance` pixels off and the curve has
// room. `start` and `end` are the directions into the segment at its two ends. Returns the mean distance.
f64 fit_piecewise_baseline(BASEBOXES letters, F4COORD start, F4COORD end, f64 tolerance, BASE_CURVE& curve, i32 at = 0);

}  // namespace zenk
