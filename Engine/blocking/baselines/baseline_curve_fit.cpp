#include "Engine/blocking/baselines/baseline_curve_fit.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace zenk {
namespace {

constexpr i32 MOST_SEGMENTS = 8;
constexpr std::size_t LEAST_SPLIT = 9;  // letters of a segment that may be split: five for each part, one shared
constexpr std::size_t WINDOW = 3;       // letters on either side of a split that tell the direction there

F4COORD foot(const LineGapRecord& letter) { return {static_cast<f32>(letter.box.x0), static_cast<f32>(letter.box.y1)}; }

// Both ends are given, and the directions there; what is sought is how far each control leg reaches.
f64 fit_bezier_segment(BASEBOXES letters, F4COORD start, F4COORD end, CURVE_SEGMENT& segment) {
  const F4COORD first = foot(*letters.front()), last = foot(*letters.back());
  f64 c11 = 0, c12 = 0, c22 = 0, x1 = 0, x2 = 0;
  for (const LineGapRecord* letter : letters) {
    const f64 t = letter->curve_parameter, u = 1 - t;
    const F4COORD a1 = start * (3 * t * u * u), a2 = end * (3 * t * t * u);
    const F4COORD rest = foot(*letter) - first * (u * u * u + 3 * t * u * u) - last * (t * t * t + 3 * t * t * u);
    c11 += dot(a1, a1);
    c12 += dot(a1, a2);
    c22 += dot(a2, a2);
    x1 += dot(a1, rest);
    x2 += dot(a2, rest);
  }
  const f64 det = c11 * c22 - c12 * c12;
  f64 reach1 = 1, reach2 = 1;
  if (std::abs(det) >= 1e-11) {
    reach1 = (x1 * c22 - x2 * c12) / det;
    reach2 = (c11 * x2 - x1 * c12) / det;
    if (reach1 < 0 || reach2 < 0) reach1 = reach2 = 1;
  }
  segment = {3, {first, first + start * reach1, last + end * reach2, last}};
  return segment_residual_mean(letters, segment);
}

// The first fit moves each letter to its place along the curve, so that a second one comes nearer.
f64 fit_segment(BASEBOXES letters, F4COORD start, F4COORD end, f64 tolerance, CURVE_SEGMENT& segment) {
  const f64 left = letters.front()->box.x0, width = letters.back()->box.x0 - left;
  for (LineGapRecord* letter : letters) letter->curve_parameter = width != 0 ? (letter->box.x0 - left) / width : 0;
  const f64 error = fit_bezier_segment(letters, start, end, segment);
  const bool is_near = error >= tolerance && error < 2 * tolerance;
  return is_near ? fit_bezier_segment(letters, start, end, segment) : error;
}

struct CURVE_SPLIT {
  std::size_t at = 0;  // the letter that both parts share
  F4COORD direction;   // there, to the right
};

// The letter where the feet rise or fall most from the three before it to the three behind it.
std::optional<CURVE_SPLIT> find_curve_split(BASEBOXES letters) {
  std::optional<CURVE_SPLIT> best;
  f64 best_score = 0;
  for (std::size_t at = WINDOW; at + WINDOW < letters.size(); ++at) {
    f64 before_x = 0, before_y = 0, behind_x = 0, behind_y = 0;
    for (std::size_t i = 1; i <= WINDOW; ++i) {
      before_x += letters[at - i]->box.x0;
      before_y += letters[at - i]->box.y1;
      behind_x += letters[at + i]->box.x0;
      behind_y += letters[at + i]->box.y1;
    }
    const f64 here = static_cast<f64>(WINDOW) * letters[at]->box.y1;
    const bool is_peak = here < std::min(before_y, behind_y) || here > std::max(before_y, behind_y);
    if (is_peak || behind_x == before_x) continue;
    const f64 score = std::abs((behind_y - before_y) / (behind_x - before_x));
    if (best && score <= best_score) continue;
    best_score = score;
    best = {at, F4COORD{static_cast<f32>(behind_x - before_x), static_cast<f32>(behind_y - before_y)} * (1.0 / WINDOW)};
  }
  return best;
}

}  // namespace

f64 segment_residual_mean(BASEBOXES letters, const CURVE_SEGMENT& segment) {
  f64 sum = 0;
  for (LineGapRecord* letter : letters) {
    letter->residual = letter->box.y1 - bezier_y_at(segment, letter->box.x0, &letter->curve_parameter);
    sum += std::abs(letter->residual);
  }
  return letters.empty() ? 0 : sum / static_cast<f64>(letters.size());
}

f64 fit_piecewise_baseline(BASEBOXES letters, F4COORD start, F4COORD end, f64 tolerance, BASE_CURVE& curve, i32 at) {
  CURVE_SEGMENT& segment = curve.segments[at];
  const f64 error = fit_segment(letters, start, end, tolerance, segment);
  if (error < tolerance || curve.count >= MOST_SEGMENTS || letters.size() < LEAST_SPLIT) return error;
  const std::optional<CURVE_SPLIT> split = find_curve_split(letters);
  if (!split) return error;

  const BASE_CURVE whole = curve;
  std::copy_backward(curve.segments.begin() + at, curve.segments.begin() + curve.count,
                     curve.segments.begin() + curve.count + 1);
  ++curve.count;
  // The right part first: the left one may add segments before it.
  const BASEBOXES left = letters.first(split->at + 1), right = letters.subspan(split->at);
  const f64 right_error = fit_piecewise_baseline(right, split->direction, end, tolerance, curve, at + 1);
  const f64 left_error = fit_piecewise_baseline(left, start, split->direction * -1.0, tolerance, curve, at);
  const auto left_size = static_cast<f64>(left.size()), right_size = static_cast<f64>(right.size());
  const f64 both = (left_error * left_size + right_error * right_size) / (left_size + right_size);
  if (both < error) return both;
  curve = whole;
  return fit_segment(letters, start, end, tolerance, segment);
}

}  // namespace zenk
