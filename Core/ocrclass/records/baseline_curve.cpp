/*
 * Evaluates a baseline at a given x. Outside the segments the curve goes on straight along the
 * outermost control leg; inside, the segment that covers x is picked and solved for the parameter
 * that belongs to x. The segments must be in order of growing x, since the choice looks only at
 * where each one starts.
 */
#include "Core/ocrclass/records/baseline_curve.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace zenk {

namespace {

// Newton steps towards x, and how near to it they must come, in pixels.
constexpr int MOST_STEPS = 10;
constexpr f64 NEAR_ENOUGH = 1.0;

// The straight line from `end`, with the direction of its control leg.
f64 continuation(F4COORD end, F4COORD inner, f64 x) {
  // The sign of the width cancels out, so this serves both ends: end (10, 5) and inner (7, 4) give
  // 5 + 1 * 6 / 3 = 7 at x = 16. A leg without width continues level.
  const f64 width = static_cast<f64>(end.x) - inner.x;
  if (width == 0) return end.y;
  return end.y + (static_cast<f64>(end.y) - inner.y) * (x - end.x) / width;
}

// The derivative is again a Bezier curve, one degree lower, so bezier_point_at evaluates it too.
// The degree must be at least 1, as it is unsigned.
CURVE_SEGMENT derivative(const CURVE_SEGMENT& curve) {
  CURVE_SEGMENT result{curve.degree - 1, {}};
  for (std::size_t i = 0; i < curve.degree; ++i) result.p[i] = (curve.p[i + 1] - curve.p[i]) * curve.degree;
  return result;
}

}  // namespace

void base_curve_set_single(BASE_CURVE& curve, f64 a, f64 b, f64 c) {
  curve.count = 1;
  curve.segments[0] = {1, {F4COORD{0, static_cast<f32>(c)}, {static_cast<f32>(a), static_cast<f32>(c + b)}}};
}

f64 base_curve_y_at(const BASE_CURVE& curve, f64 x) {
  if (curve.count < 1) return 0;
  const std::span<const CURVE_SEGMENT> segments(curve.segments.data(), static_cast<std::size_t>(curve.count));
  const CURVE_SEGMENT& first = segments.front();
  if (x <= first.p[0].x) return continuation(first.p[0], first.p[1], x);
  const CURVE_SEGMENT& last = segments.back();
  const F4COORD end = last.p[last.degree];
  if (x >= end.x) return continuation(end, last.p[std::max(last.degree, 1u) - 1], x);
  // The segment before the first one that starts beyond x covers it. With starts 0, 100 and 200, x
  // = 150 finds the third and takes the second; if none starts beyond x, it takes the last.
  const auto next = std::find_if(segments.begin() + 1, segments.end(),
                                 [x](const CURVE_SEGMENT& segment) { return x < segment.p[0].x; });
  return bezier_y_at(next[-1], x);
}

F4COORD bezier_point_at(const CURVE_SEGMENT& segment, f64 t) {
  const auto& p = segment.p;
  const f64 u = 1 - t;
  switch (segment.degree) {
    case 1:
      return p[0] * u + p[1] * t;
    case 2:
      return p[0] * (u * u) + p[1] * (2 * t * u) + p[2] * (t * t);
    case 3:
      return p[0] * (u * u * u) + p[1] * (3 * t * u * u) + p[2] * (3 * t * t * u) + p[3] * (t * t * t);
    default:
      return {};
  }
}

f64 bezier_y_at(const CURVE_SEGMENT& segment, f64 x, f64* t) {
  const F4COORD from = segment.p[0], to = segment.p[segment.degree];
  const f64 width = static_cast<f64>(to.x) - from.x;
  // The share of the width is exact for a straight segment and the first guess for a cubic. A
  // segment without width takes its end point.
  f64 at = width == 0 ? 1 : (x - from.x) / width;
  F4COORD point = bezier_point_at(segment, at);
  if (segment.degree == 3 && width != 0) {
    const CURVE_SEGMENT first = derivative(segment), second = derivative(first);
    int steps = 0;
    do {
      const F4COORD d1 = bezier_point_at(first, at), d2 = bezier_point_at(second, at);
      const F4COORD error{static_cast<f32>(point.x - x), 0};
      // Newton's method on the squared distance in x; a slope of zero would divide by zero, so the
      // point reached so far stands.
      const f64 slope = dot(error, d2) + dot(d1, d1);
      if (slope == 0) break;
      at -= dot(error, d1) / slope;
      point = bezier_point_at(segment, at);
    } while (++steps < MOST_STEPS && std::abs(point.x - x) > NEAR_ENOUGH);
  }
  if (t) *t = at;
  return point.y;
}

}  // namespace zenk
