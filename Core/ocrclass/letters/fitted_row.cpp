/*
 * Fits straight lines through points taken cell by cell and tests clumps against them. In the main
 * fit lsq_row_add_point keeps sums, offset and deviation current, while the slope waits for
 * lsq_row_refit or lsq_row_set_slope. The cross fit inserts samples without touching the sums,
 * trims the ends and then fits afresh from the points. Both write the same slope and offset, which
 * the clump functions read as y = slope * x + offset.
 */
#include "Core/ocrclass/letters/fitted_row.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "Core/ocrclass/records/clump.h"

namespace zenk {

namespace {

constexpr i32 CELL = 16;  // pixels

// What a row needs to stand out.
constexpr i32 LEAST_POINTS = 5;
constexpr f64 MISSES_PER_POINT = 0.25;

// The most cells between a point and the next but one at the ends of a cross row.
constexpr i32 SPARSE_STEP = 4;

constexpr i32 LEAST_SAMPLE_SIZE = 2;

// How many points stand at or before the cell. Points come mostly in order, so the search starts at the end.
std::size_t points_up_to(const LSQ_ROW& row, i32 key) {
  std::size_t n = row.points.size();
  while (n > 0 && row.points[n - 1].key > key) --n;
  // The keys must ascend, or the backward walk would stop too early.
  return n;
}

void insert_point(LSQ_ROW& row, std::size_t place, const LSQ_POINT& point) {
  row.points.insert(row.points.begin() + static_cast<std::ptrdiff_t>(place), point);
}

void widen(LSQ_ROW& row, i32 b) {
  row.start = std::min(row.start, b);
  row.end = std::max(row.end, b + CELL);
}

void fit_offset(LSQ_ROW& row) {
  row.offset = row.sums.c(row.slope);
  row.rms = row.sums.rms(row.slope, row.offset);
}

// The new point takes the old one's place when the row then fits better.
void try_substitution(LSQ_ROW& row, LSQ_POINT& old, const LSQ_POINT& point) {
  // Tries the exchange on a copy, so that a rejected point leaves the row untouched. The slope
  // stays fixed, and an equal deviation keeps the old point. The extent only widens and still
  // covers the point that went.
  LINLSQ sums = row.sums;
  sums.remove(old.b, old.a);
  sums.add(point.b, point.a);
  const f64 offset = sums.c(row.slope), rms = sums.rms(row.slope, offset);
  if (rms >= row.rms) return;
  old = point;
  row.sums = sums;
  row.offset = offset;
  row.rms = rms;
  widen(row, point.b);
}

// Feeds the coordinates the other way round than the main fit, so the slope comes out as b per a.
LINLSQ cross_sums(const LSQ_ROW& row) {
  LINLSQ sums;
  for (const LSQ_POINT& point : row.points) sums.add(point.a, point.b);
  return sums;
}

f64 mean_size(const LSQ_ROW& row) {
  if (row.points.empty()) return 0;
  const i64 sum = std::accumulate(row.points.begin(), row.points.end(), i64{0},
                                  [](i64 total, const LSQ_POINT& point) { return total + point.size; });
  return static_cast<f64>(sum) / static_cast<f64>(row.points.size());
}

// Within `band` of the row and reaching it, at the clump's centre.
bool lies_on_row(const LSQ_ROW& row, const CLUMP& clump, f64 band) {
  const I2BOX& box = clump.box;
  // With the row at y 100 and a band of 8, the box must stay within 91 to 109 and also come within
  // 2 pixels of the row: 95 to 99 passes, 103 to 107 does not.
  const f64 centre = row.slope * (box.x0 + box.x1) * 0.5 + row.offset;
  return box.y0 >= centre - band - 1 && box.y1 <= centre + band + 1 && box.y0 <= centre + 2 && box.y1 >= centre - 2;
}

}  // namespace

bool lsq_row_add_point(LSQ_ROW& row, const LSQ_POINT& point) {
  const std::size_t place = points_up_to(row, point.key);
  if (!row.points.empty()) {
    LSQ_POINT& neighbour = row.points[place > 0 ? place - 1 : 0];
    // A neighbour one cell back competes too, but only right after an append. Once key 7 is
    // appended, a point with key 8 contends with it; if key 7 holds its place, the next point with
    // key 8 is appended.
    const bool competes = neighbour.key >= point.key - 1 && (!row.replaced || neighbour.key == point.key);
    if (competes) {
      if (row.count > 1) try_substitution(row, neighbour, point);
      row.replaced = true;
      return false;
    }
  }
  insert_point(row, place, point);
  row.sums.add(point.b, point.a);
  if (++row.count == 1) {
    // Widening the initial extent of 0 to 0 would keep position 0 in the row, so the first point
    // sets it outright.
    row.slope = 0;
    row.start = point.b;
    row.end = point.b + CELL;
  } else {
    widen(row, point.b);
  }
  fit_offset(row);
  // Misses count against the row only once a later point is appended; those past its last point do
  // not.
  row.accepted += row.pending;
  row.pending = 0;
  row.replaced = false;
  return true;
}

void lsq_row_refit(LSQ_ROW& row) { lsq_row_set_slope(row, row.sums.m()); }

void lsq_row_set_slope(LSQ_ROW& row, f64 slope) {
  row.slope = slope;
  fit_offset(row);
}

void lsq_row_recompute(LSQ_ROW& row) {
  row.count = static_cast<i32>(row.points.size());
  // Reversed limits let the first point set both ends; a row without points keeps them so.
  row.start = std::numeric_limits<i32>::max();
  row.end = -std::numeric_limits<i32>::max();
  row.sums.clear();
  for (const LSQ_POINT& point : row.points) {
    widen(row, point.b);
    row.sums.add(point.b, point.a);
  }
  fit_offset(row);
}

std::unique_ptr<LSQ_ROW> lsq_row_split(LSQ_ROW& row, i32 b) {
  auto rest = std::make_unique<LSQ_ROW>();
  rest->slope = row.slope;
  rest->row_index = row.row_index;
  rest->replaced = false;
  // Stable, since both halves must keep their points in key order. The new row already has its
  // slope, from which the recomputing derives the offset, and it starts without misses.
  const auto behind =
      std::stable_partition(row.points.begin(), row.points.end(), [b](const LSQ_POINT& point) { return point.b < b; });
  rest->points.assign(behind, row.points.end());
  row.points.erase(behind, row.points.end());
  lsq_row_recompute(row);
  lsq_row_recompute(*rest);
  return rest;
}

f64 lsq_row_distance(const LSQ_ROW& row, i32 a, i32 b) { return std::abs(row.slope * b + row.offset - a); }

bool lsq_row_is_outlier(const LSQ_ROW& row, f64 deviation) {
  return deviation > row.rms && row.count >= LEAST_POINTS &&
         static_cast<f32>(row.accepted) < dblmuldbl(row.count, MISSES_PER_POINT);
}

void lsq_row_insert_sample(LSQ_ROW& row, const LSQ_POINT& point, i32 weight) {
  const std::size_t place = points_up_to(row, point.key);
  insert_point(row, place, point);
  row.points[place].size = std::max(point.size, LEAST_SAMPLE_SIZE);
  if (weight > 0) {
    row.weight_sum += weight;
    ++row.weight_count;
  }
}

bool lsq_row_trim_ends(LSQ_ROW& row) {
  // Setting the count to 1 keeps a second call from dividing the mean again.
  if (row.weight_count > 1) {
    row.weight_sum /= row.weight_count;
    row.weight_count = 1;
  }
  const std::vector<LSQ_POINT>& points = row.points;
  std::size_t first = 0, behind = points.size();
  // Keys 0, 3, 6, 7, 8 lose the 0, as 6 - 0 exceeds 4, and keep the 3, as 7 - 3 does not. Cutting
  // can go down to two points.
  const auto sparse = [&](std::size_t from) { return points[from + 2].key - points[from].key > SPARSE_STEP; };
  while (behind - first >= 3 && sparse(first)) ++first;
  while (behind - first >= 3 && sparse(behind - 3)) --behind;
  if (first < behind) {
    row.start = points[first].a;
    row.end = points[behind - 1].a + CELL;
  }
  row.points = {points.begin() + static_cast<std::ptrdiff_t>(first),
                points.begin() + static_cast<std::ptrdiff_t>(behind)};
  return row.points.size() >= 3;
}

void lsq_row_fit_cross(LSQ_ROW& row) { lsq_row_fit_cross_slope(row, cross_sums(row).m()); }

i32 lsq_row_fit_cross_slope(LSQ_ROW& row, f64 slope) {
  row.slope = slope;
  row.offset = cross_sums(row).c(slope);
  row.band = mean_size(row);
  return static_cast<i32>(row.points.size());
}

i32 lsq_row_claim_clumps(const LSQ_ROW& row, DLIST<CLUMP>& clumps) {
  i32 claimed = 0;
  for (CLUMP *clump = clumps.front(), *next; clump; clump = next) {
    next = clumps.get_next(clump);
    if (!lies_on_row(row, *clump, row.rms)) continue;
    clumps.unlink(clump);
    delete clump;
    ++claimed;
  }
  return claimed;
}

ROW_CLUMPS lsq_row_count_clumps(const LSQ_ROW& row, const DLIST<CLUMP>& clumps) {
  ROW_CLUMPS on_row;
  for (const CLUMP* clump : clumps)
    if (lies_on_row(row, *clump, row.rms)) ++(clump_test_flags(*clump, CLUMP::ROW_RUN) ? on_row.marked : on_row.plain);
  return on_row;
}

i32 lsq_row_count_in_span(const LSQ_ROW& row, const DLIST<CLUMP>& clumps, i32 lo, i32 hi) {
  i32 count = 0;
  for (const CLUMP* clump : clumps) {
    // Negative when the two overlap. For a span of 100 to 200 and a clump at 210 to 220 it is 10,
    // to be held against the mean weight that lsq_row_trim_ends leaves.
    const i32 gap = std::max<i32>(lo, clump->box.x0) - std::min<i32>(hi, clump->box.x1);
    if (gap <= row.weight_sum && lies_on_row(row, *clump, row.band)) ++count;
  }
  return count;
}

}  // namespace zenk
