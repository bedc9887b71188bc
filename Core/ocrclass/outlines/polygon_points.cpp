#include "Core/ocrclass/outlines/polygon_points.h"

#include <algorithm>
#include <cstdlib>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/vector_polygon.h"
#include "Core/ocrclass/regions/polygon_areas.h"

namespace zenk {

namespace {

constexpr i64 floor_div(i64 a, i64 b) { return a / b - (a % b < 0); }  // b above 0

// The winding values of probes sorted by row and column. Each edge notes once in a row from which probe on it counts,
// and which ones lie on it; sums over the rows give the values.
void sweep_rows(const POLY_VECT& polygon, std::span<NEST_PROBE> probes) {
  struct ROW {
    i32 y;
    std::size_t begin;
  };
  std::vector<ROW> rows;
  for (std::size_t i = 0; i < probes.size(); ++i)
    if (i == 0 || probes[i].point.y != probes[i - 1].point.y) rows.push_back({probes[i].point.y, i});
  const std::size_t row_count = rows.size();
  rows.push_back({0, probes.size()});

  std::vector<i32> windings(probes.size() + 1), touches(probes.size() + 1);  // each counts for all probes from there on
  const auto first_from = [&](std::size_t row, i64 x) {
    const std::span<NEST_PROBE> in_row = probes.subspan(rows[row].begin, rows[row + 1].begin - rows[row].begin);
    const auto at = std::ranges::lower_bound(in_row, x, {}, [](const NEST_PROBE& p) { return i64{p.point.x}; });
    return rows[row].begin + static_cast<std::size_t>(at - in_row.begin());
  };
  const auto touch = [&](std::size_t row, i64 from, i64 to) {
    ++touches[first_from(row, from)];
    --touches[first_from(row, to + 1)];
  };
  for_each_vector(polygon, [&](i32 x, i32 y, I2COORD v) {
    const i32 top = std::min(y, y + v.y), bottom = std::max(y, y + v.y), height = bottom - top;
    const auto first = std::ranges::lower_bound(rows.begin(), rows.end() - 1, top, {}, &ROW::y);
    for (auto row = static_cast<std::size_t>(first - rows.begin()); row < row_count && rows[row].y <= bottom; ++row) {
      if (height == 0) {
        touch(row, std::min(x, x + v.x), std::max(x, x + v.x));
        continue;
      }
      const i64 run = static_cast<i64>(rows[row].y - y) * (v.y > 0 ? v.x : -v.x);
      const i64 crossing = x + floor_div(run, height);
      if (run % height == 0) touch(row, crossing, crossing);
      if (rows[row].y == bottom) continue;
      const std::size_t beyond = first_from(row, crossing + 1);
      windings[beyond] += v.y > 0 ? 1 : -1;
      windings[rows[row + 1].begin] -= v.y > 0 ? 1 : -1;
    }
  });
  i32 winding = 0, on_outline = 0;
  for (std::size_t i = 0; i < probes.size(); ++i) {
    winding += windings[i];
    on_outline += touches[i];
    probes[i].result = on_outline ? ON_OUTLINE : winding;
  }
}

}  // namespace

// Counts the edges that pass the point's row on its left: down +1, up -1.
i32 vect_point_inside(const POLY_VECT& polygon, I2COORD point) {
  i32 winding = 0;
  i32 x = polygon.start.x - point.x, y = polygon.start.y - point.y;
  for (const I2COORD v : polygon.points) {
    const i32 end = y + v.y;
    if ((y > 0) != (end > 0)) {
      const i64 side = static_cast<i64>(v.x) * y - static_cast<i64>(x) * v.y;
      if (side == 0) return ON_OUTLINE;
      if ((side > 0) == (end > 0)) winding += end > 0 ? 1 : -1;
    } else if (y == 0 && (x == 0 || (v.y == 0 && (x > 0) != (x + v.x > 0)))) {
      return ON_OUTLINE;
    }
    x += v.x;
    y = end;
  }
  return winding;
}

void vect_points_winding(const POLY_VECT& polygon, std::span<NEST_PROBE> probes) {
  // Below that many probes, or probes for each row that an edge reaches over on average, the single test is quicker.
  constexpr std::size_t FEW = 20;
  if (polygon.points.empty() || probes.size() < FEW ||
      probes.size() * polygon.points.size() < 2 * static_cast<std::size_t>(polygon.box.height())) {
    for (NEST_PROBE& probe : probes) probe.result = vect_point_inside(polygon, probe.point);
    return;
  }
  std::ranges::sort(probes, {}, [](const NEST_PROBE& p) { return std::pair(p.point.y, p.point.x); });
  sweep_rows(polygon, probes);
}

// Whether corners lie inside and edges cross does not tell when the outlines touch; the common area does.
bool vect_inside_vect(const POLY_VECT& a, const POLY_VECT& b) {
  if (!b.box.contains(a.box) || vect_point_inside(b, a.start) == 0) return false;
  i64 twice_area = 0;
  for_each_vector(
      a, [&](i32 x, i32 y, I2COORD v) { twice_area += static_cast<i64>(y) * v.x - static_cast<i64>(x) * v.y; });
  return std::abs(2 * std::abs(i64{vect_overlap(a, b)}) - std::abs(twice_area)) <= 1;  // halves are rounded
}

bool vect_segment_crosses(const POLY_VECT& polygon, I2COORD p, I2COORD q) {
  const i64 dx = p.x - q.x, dy = p.y - q.y;
  bool crosses = false;
  for_each_vector(polygon, [&](i32 x, i32 y, I2COORD v) {
    // Where the lines meet, as shares of the segment and of the edge, both times `whole`.
    i64 whole = v.x * dy - v.y * dx;
    i64 on_segment = static_cast<i64>(v.x) * (p.y - y) - static_cast<i64>(v.y) * (p.x - x);
    i64 on_edge = (p.x - x) * dy - (p.y - y) * dx;
    if (whole < 0) whole = -whole, on_segment = -on_segment, on_edge = -on_edge;
    crosses |= 0 < on_segment && on_segment < whole && 0 <= on_edge && on_edge <= whole;
  });
  return crosses;
}

}  // namespace zenk
