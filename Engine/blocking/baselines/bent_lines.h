// Text lines that bend, as at the inner margin of a book.
//
// Their course is taken from letter to letter, by the feet of the nearest neighbours: once before it is known which
// letters stand on the baseline, and once through these.
#pragma once

#include "Engine/blocking/baselines/baseline_curve_fit.h"

namespace zenk {

// Measures each letter's residual from a smooth course through the feet of its neighbours, where that follows them much
// better than a straight line. Letters that descend or are raised do not draw it aside. Residuals come from the
// straight line; true when they changed.
bool follow_bend(BASEBOXES letters);

// Makes a baseline of straight pieces along the course of letters that stand on it. Returns the mean distance.
f64 fit_bent_baseline(BASEBOXES standing, BASE_CURVE& curve);

}  // namespace zenk
