// Baselines: up to eight Bezier segments through a text line, continued straight beyond both ends.
#pragma once

#include <array>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

// Runs from p[0] to p[degree], with x growing.
struct CURVE_SEGMENT {
  u32 degree = 0;  // 1 linear, 2 quadratic, 3 cubic; 0 unused, and nothing else
  std::array<F4COORD, 4> p;
};

struct BASE_CURVE {
  i32 count = 0;        // segments in use, which join end to end
  f64 curve_value = 0;  // error of the fit
  std::array<CURVE_SEGMENT, 8> segments;
};

// A straight line from (0, c) to (a, c + b).
void base_curve_set_single(BASE_CURVE& curve, f64 a, f64 b, f64 c);
f64 base_curve_y_at(const BASE_CURVE& curve, f64 x);  // 0 without segments
// Of a cubic the y at a point less than a pixel from x. `t` takes its parameter.
f64 bezier_y_at(const CURVE_SEGMENT& segment, f64 x, f64* t = nullptr);
F4COORD bezier_point_at(const CURVE_SEGMENT& segment, f64 t);

}  // namespace zenk
