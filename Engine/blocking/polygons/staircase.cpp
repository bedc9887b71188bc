/*
 * Builds a staircase outline from horizontal bands that each know their leftmost and rightmost x.
 * Vertical stretches are added one by one and keep the bands sorted from top to bottom without
 * gaps; the outline then runs down the left ends and back up the right ones.
 */
#include "Engine/blocking/polygons/staircase.h"

#include <algorithm>

#include "Engine/blocking/polygons/block_boxes.h"

namespace zenk {

namespace {

// So that a band begins at that row, when there are any around it.
void cut_at(COVERAGE& bands, i32 y) {
  const auto band = std::ranges::find_if(bands, [y](const CoverageBand& b) { return b.y0 < y && y < b.y1; });
  if (band == bands.end()) return;
  CoverageBand lower = *band;
  band->y1 = lower.y0 = y;
  bands.insert(band + 1, lower);
}

}  // namespace

// A stretch apart from the bands also fills the gap: adding 20 to 50 above a first band at 100
// makes bands 20 to 50 and 50 to 100, both at x.
bool x_coverage_add(COVERAGE& bands, i32 y_a, i32 y_b, i32 x, bool strict) {
  const i32 y0 = std::min(y_a, y_b), y1 = std::max(y_a, y_b);
  if (y0 == y1) return true;
  if (bands.empty()) {
    bands.push_back({y0, y1, x, x});
    return true;
  }
  if (y0 < bands.front().y0) bands.insert(bands.begin(), {y0, bands.front().y0, x, x});
  if (y1 > bands.back().y1) bands.push_back({bands.back().y1, y1, x, x});
  cut_at(bands, y0);
  cut_at(bands, y1);
  for (auto band = bands.begin(); band != bands.end(); ++band) {
    if (band->y0 < y0 || band->y1 > y1) continue;
    // Drops this band and all below it; bands above keep what this call has already changed.
    if (strict && x < band->lo) {
      bands.erase(band, bands.end());
      return false;
    }
    band->lo = std::min(band->lo, x);
    band->hi = std::max(band->hi, x);
  }
  return true;
}

void set_staircase(POLY_REGN& region, const COVERAGE& bands, LOW_BANDS low_bands) {
  if (bands.empty()) return;
  const auto is_low = [](const CoverageBand& band) { return band.y1 - band.y0 < LOW_BAND; };
  std::vector<I2COORD> vectors;
  I2COORD at{clamp_i16(bands.front().lo), clamp_i16(bands.front().y0)};
  const I2COORD start = at;
  const auto go_to = [&](i32 x, i32 y) {  // first along y
    // Steps are measured between clamped corners, so they still add up to a closed ring when a
    // value was cut.
    const I2COORD corner{clamp_i16(x), clamp_i16(y)};
    vectors.push_back({0, static_cast<i16>(corner.y - at.y)});
    vectors.push_back({static_cast<i16>(corner.x - at.x), 0});
    at = corner;
  };
  // A low band that recedes makes no deep notch. With the outline at 10, a low band at 50 and the
  // next at 20, it steps to 20, or stays at 10 when filled.
  for (std::size_t i = 1; i < bands.size(); ++i) {
    i32 x = bands[i].lo;
    if (i + 1 < bands.size() && is_low(bands[i]) && x > at.x)
      x = low_bands == LOW_BANDS::FILLED ? at.x : std::max<i32>(at.x, std::min(x, bands[i + 1].lo));
    if (x != at.x) go_to(x, bands[i].y0);
  }
  go_to(bands.back().hi, bands.back().y1);
  // The same for the right ends from bottom to top, where the next band is the one above.
  for (std::size_t i = bands.size() - 1; i-- > 0;) {
    i32 x = bands[i].hi;
    if (i > 0 && is_low(bands[i]) && x < at.x)
      x = low_bands == LOW_BANDS::FILLED ? at.x : std::min<i32>(at.x, std::max(x, bands[i - 1].hi));
    if (x != at.x) go_to(x, bands[i].y1);
  }
  go_to(start.x, start.y);
  set_region_points(region, start, std::move(vectors));
}

}  // namespace zenk
