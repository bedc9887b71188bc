/*
 * Fits a straight line by weighted least squares to the segments around a place and reads the
 * offset off it. The constructor builds running sums, so the sums over a range take one
 * subtraction each. Queries move three cursors kept between calls, so neighbouring places are
 * cheap, but each call changes the object.
 */
#include "Core/ocrclass/rule_edges/edge_places.h"

#include <algorithm>
#include <cstdlib>

namespace zenk {

namespace {

i32 segment_extent(const EDGE_SEGMENT& segment) {
  return std::abs(segment.end.x - segment.start.x) + std::abs(segment.end.y - segment.start.y);
}

}  // namespace

EDGE_PLACES::EDGE_PLACES(const LINE_SEGMENT& line) : direction_(line.direction) {
  middles_.reserve(line.segments.size());
  sums_.reserve(line.segments.size() + 1);
  sums_.emplace_back();
  for (const EDGE_SEGMENT& segment : line.segments) {
    // Squared, so a segment of 100 pixels counts 100 times as much as one of 10.
    const f64 extent = segment_extent(segment), n = extent * extent, x = middle(segment), y = segment.offset;
    const SUMS& last = sums_.back();
    middles_.push_back(x);
    sums_.push_back({last.n + n, last.x + n * x, last.y + n * y, last.xx + n * x * x, last.xy + n * x * y});
  }
}

f64 EDGE_PLACES::at(f64 place) {
  constexpr f64 AROUND = 300;          // pixels
  constexpr std::ptrdiff_t LEAST = 4;  // segments on either side, for the long ones end far off
  constexpr f64 SURE = 50;             // pixels over which segments must spread to tell a slope
  const std::ptrdiff_t size = std::ssize(middles_);
  const f64* const middles = middles_.data();
  const auto move = [=](std::ptrdiff_t& index, f64 x) {
    while (index < size && middles[index] < x) ++index;
    while (index > 0 && middles[index - 1] >= x) --index;
  };
  move(here_, place), move(first_, place - AROUND), move(last_, place + AROUND);
  const auto first = static_cast<std::size_t>(std::max<std::ptrdiff_t>(std::min(first_, here_ - LEAST), 0));
  const auto last = static_cast<std::size_t>(std::min(std::max(last_, here_ + LEAST), size));
  const SUMS &a = sums_[first], &b = sums_[last];
  const f64 n = b.n - a.n, x = b.x - a.x, y = b.y - a.y;
  // Nothing in range has any extent: fall back on the whole line's weighted mean, or 0.
  if (n <= 0) return size > 0 ? sums_.back().y / std::max(sums_.back().n, 1.0) : 0;
  const f64 spread = b.xx - a.xx - x * x / n, drift = b.xy - a.xy - x * y / n;
  // SURE flattens the slope where middles lie close together: at a weighted variance of 50 * 50 it
  // is halved.
  return y / n + drift / (spread + SURE * SURE * n) * (place - x / n);
}

}  // namespace zenk
