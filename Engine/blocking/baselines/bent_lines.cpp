#include "Engine/blocking/baselines/bent_lines.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "host/base/statistics.h"

namespace zenk {
namespace {

constexpr std::size_t NEIGHBOURS = 8;      // to either side, that a letter's place on the course is taken from
constexpr std::size_t LEAST_LETTERS = 20;  // of a line that may bend
constexpr i32 ROUNDS = 3;
constexpr f64 LEAST_BEND = 1.5;   // pixels that letters usually lie off the straight line
constexpr f64 MUCH_BETTER = 0.6;  // of that distance may be left

f64 middle_distance(std::vector<f64> distances) {
  const auto middle = distances.begin() + std::ssize(distances) / 2;
  for (f64& distance : distances) distance = std::abs(distance);
  std::ranges::nth_element(distances, middle);
  return *middle;
}

// A letter's place on the course: straight through its neighbours, the nearest most; those far off the last course
// count little.
f64 place_on_course(BASEBOXES letters, const std::vector<f64>& levels, const std::vector<f64>& off_course, f64 usual,
                    std::size_t i) {
  const std::size_t from = i - std::min(i, NEIGHBOURS), to = std::min(letters.size(), i + NEIGHBOURS + 1);
  const f64 x = letters[i]->box.x0;
  const f64 reach = 1 + std::max(x - letters[from]->box.x0, letters[to - 1]->box.x0 - x);
  LINLSQ sums;
  for (std::size_t k = from; k < to; ++k) {
    const f64 away = std::abs(letters[k]->box.x0 - x) / reach, off = off_course[k] / usual;
    sums.add(letters[k]->box.x0 - x, levels[k], (1 - away * away) / (1 + off * off * off * off));
  }
  return sums.c(sums.m());
}

// A smooth course through the levels of the letters.
std::vector<f64> course_of(BASEBOXES letters, const std::vector<f64>& levels, std::vector<f64> off_course) {
  std::vector<f64> course(letters.size());
  for (i32 round = 0; round < ROUNDS; ++round) {
    const f64 usual = 2 * std::max(1.0, middle_distance(off_course));
    for (std::size_t i = 0; i < letters.size(); ++i) course[i] = place_on_course(letters, levels, off_course, usual, i);
    for (std::size_t i = 0; i < letters.size(); ++i) off_course[i] = levels[i] - course[i];
  }
  return course;
}

struct FARTHEST {
  std::size_t at = 0;
  f64 distance = 0;
};
// The letter whose place lies farthest off the straight line between two others.
FARTHEST farthest_between(BASEBOXES letters, const std::vector<f64>& course, std::size_t from, std::size_t to) {
  FARTHEST farthest;
  const f64 width = std::max(1, letters[to]->box.x0 - letters[from]->box.x0);
  for (std::size_t i = from + 1; i < to; ++i) {
    const f64 share = (letters[i]->box.x0 - letters[from]->box.x0) / width;
    const f64 distance = std::abs(course[i] - (course[from] + share * (course[to] - course[from])));
    if (distance > farthest.distance) farthest = {i, distance};
  }
  return farthest;
}

}  // namespace

bool follow_bend(BASEBOXES letters) {
  if (letters.size() < LEAST_LETTERS) return false;
  std::vector<f64> levels;
  for (const LineGapRecord* letter : letters) levels.push_back(letter->residual);
  const f64 off_straight = middle_distance(levels);
  if (off_straight < LEAST_BEND) return false;

  const std::vector<f64> course = course_of(letters, levels, levels);
  std::vector<f64> off_course = levels;
  for (std::size_t i = 0; i < letters.size(); ++i) off_course[i] -= course[i];
  if (middle_distance(off_course) > MUCH_BETTER * off_straight) return false;
  for (std::size_t i = 0; i < letters.size(); ++i) letters[i]->residual = off_course[i];
  return true;
}

f64 fit_bent_baseline(BASEBOXES standing, BASE_CURVE& curve) {
  constexpr f64 STRAIGHT = 0.25;  // pixels
  std::vector<f64> feet;
  for (const LineGapRecord* letter : standing) feet.push_back(letter->box.y1);
  const std::vector<f64> course = course_of(standing, feet, std::vector<f64>(standing.size()));

  // Corners where the course bends most, one after the other.
  std::vector<std::size_t> corners{0, standing.size() - 1};
  while (corners.size() <= curve.segments.size()) {
    FARTHEST next;
    for (std::size_t i = 1; i < corners.size(); ++i) {
      const FARTHEST found = farthest_between(standing, course, corners[i - 1], corners[i]);
      if (found.distance > next.distance) next = found;
    }
    if (next.distance < STRAIGHT) break;
    corners.insert(std::ranges::upper_bound(corners, next.at), next.at);
  }

  const auto corner = [&](std::size_t i) {
    return F4COORD{static_cast<f32>(standing[corners[i]]->box.x0), static_cast<f32>(course[corners[i]])};
  };
  curve.count = static_cast<i32>(corners.size() - 1);
  for (std::size_t i = 1; i < corners.size(); ++i) curve.segments[i - 1] = {1, {corner(i - 1), corner(i)}};
  f64 sum = 0;
  for (const LineGapRecord* letter : standing) sum += std::abs(letter->box.y1 - base_curve_y_at(curve, letter->box.x0));
  return sum / static_cast<f64>(standing.size());
}

}  // namespace zenk
