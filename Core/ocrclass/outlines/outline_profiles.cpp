/*
 * Measures closed chains of unit steps by walking them with for_each_step, which hands over a
 * point and the code of the step that leaves it. Widths come from signed sums over vertical steps,
 * edges and sides from step codes that SIDES matches to the chain's direction, and extremes from
 * the bare points. Nothing is kept between calls: the row functions and extents build on what the
 * caller passes in, so several outlines can be gathered in turn, whereas the column edges start
 * afresh.
 */
#include "Core/ocrclass/outlines/outline_profiles.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

constexpr i32 HIGHEST = 2147483647, LOWEST = -2147483647 - 1;

// The pixel row along which a vertical step runs, and the column of a horizontal one.
constexpr i32 row_of(i32 y, int code) { return y - (code == 1); }
// A step left from x = 5 runs along column 4, a step right from there along column 5.
constexpr i32 column_of(i32 x, int code) { return x - (code == 2); }
// dy of a step: 1 or -1 for a vertical one, else 0.
constexpr i32 dy_of(int code) { return (code == 3) - (code == 1); }

// The codes of the steps along each side of the ink.
struct SIDES {
  int upper, lower, left, right;
  explicit SIDES(const POLY_STEP& outline) {
    // With a positive area the left side runs down and the upper edge to the left. Flipping bit 1
    // swaps 0 with 2 and 1 with 3, for chains that run the other way.
    const int turn = outline.area > 0 ? 0 : 2;
    upper = 2 ^ turn, lower = 0 ^ turn, left = 3 ^ turn, right = 1 ^ turn;
  }
};

// Adds width(x) for the edges where ink ends in a row, and subtracts it for those where it begins.
template <class WIDTH>
void add_widths(const POLY_STEP& outline, i32 lo, std::span<i32> profile, WIDTH&& width) {
  // With positive area, ink from x = 3 to x = 8 gets -3 from the side that runs down and +8 from
  // the one that runs up, which leaves 5. A chain in the other direction gives -5, and so holes
  // subtract.
  for_each_step(outline, [&](i32 x, i32 y, int code) {
    // A row before `lo` turns into a huge unsigned number, so one comparison rejects both ends.
    const auto row = static_cast<std::size_t>(row_of(y, code) - lo);
    if (row < profile.size()) profile[row] -= dy_of(code) * width(x);
  });
}

i64 squared_distance(I2COORD a, I2COORD b) {
  const i64 dx = a.x - b.x, dy = a.y - b.y;
  return dx * dx + dy * dy;
}
// Two 16-bit points can be 65535 apart on both axes; the square, about 8.6 billion, does not fit
// an i32.
i32 clamp_i32(i64 value) { return static_cast<i32>(std::min<i64>(value, HIGHEST)); }

std::vector<I2COORD> points_of(const POLY_STEP& outline) {
  std::vector<I2COORD> points(static_cast<std::size_t>(outline.count));
  I2COORD* out = points.data();
  for_each_step(outline, [&](i32 x, i32 y, int) { *out++ = {static_cast<i16>(x), static_cast<i16>(y)}; });
  return points;
}

// The first of the points that is nearest to `to`; `guess` is one that may be near. Neighbours lie one step apart, so a
// point far beyond the best one tells how many behind it need no look.
std::size_t nearest_of(const std::vector<I2COORD>& points, I2COORD to, std::size_t guess) {
  // A good guess makes the reach small at once, so the walk can jump from its start. It must be a
  // valid index, hence the points cannot be empty.
  std::size_t best = guess;
  i64 least = squared_distance(points[best], to);
  i32 reach = static_cast<i32>(std::sqrt(least));  // what is farther away along one axis is farther away
  for (std::size_t i = 0; i < points.size();) {
    const i32 beyond = std::max(std::abs(points[i].x - to.x), std::abs(points[i].y - to.y)) - reach;
    if (beyond > 0) {
      // With least = 10 the reach is 3. A point 8 away along x gives 5; the four after it are
      // still at least 4 away, and 16 > 10, so the fifth is looked at next.
      i += static_cast<std::size_t>(beyond);
      continue;
    }
    const i64 d = squared_distance(points[i], to);
    // The guess may lie behind an equally near point, so the earlier index wins a tie.
    if (d < least || (d == least && i < best)) {
      best = i;
      least = d;
      reach = static_cast<i32>(std::sqrt(least));
    }
    ++i;
  }
  return best;
}

}  // namespace

void outline_y_extent_in_xrange(const POLY_STEP& outline, i32 x_lo, i32 x_hi, I2BOX& box) {
  i32 top = box.y0, bottom = box.y1;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    if (x < x_lo || x > x_hi) return;
    top = std::min(top, y);
    bottom = std::max(bottom, y);
  });
  box = {x_lo, top, x_hi, bottom};
}

void outline_x_extent_in_yband(const POLY_STEP& outline, i32 y_lo, i32 y_hi, I2BOX& box, i32 a, i32 b) {
  i32 left = box.x0, right = box.x1;
  i32 across_a = 0, across_b = 0;  // not 0 when there is ink on both sides
  for_each_step(outline, [&](i32 x, i32 y, int code) {
    if (y < y_lo || y > y_hi) return;
    if (x >= a) left = std::min(left, x);
    if (x <= b) right = std::max(right, x);
    if (y == (code == 3 ? y_hi : y_lo)) return;  // the step leaves the band
    // In a closed chain the vertical steps to the right of a cancel in rows where a lies outside
    // the ink. For ink from x = 2 to 9 and a = 4 just the right side counts, so the bound becomes
    // a although no point lies there.
    across_a += x > a ? dy_of(code) : 0;
    across_b += x >= b ? dy_of(code) : 0;
  });
  box = {across_a ? a : left, y_lo, across_b ? b : right, y_hi};
}

void outline_row_min_x(const POLY_STEP& outline, i32 lo, std::span<i32> profile) {
  for_each_step(outline, [&](i32 x, i32 y, int) {
    // These are rows of points, not of pixels: a shape ten pixels high has points on eleven of
    // them.
    const auto row = static_cast<std::size_t>(y - lo);
    if (row < profile.size()) profile[row] = std::min(profile[row], x);
  });
}

void outline_row_max_x(const POLY_STEP& outline, i32 lo, std::span<i32> profile) {
  for_each_step(outline, [&](i32 x, i32 y, int) {
    const auto row = static_cast<std::size_t>(y - lo);
    if (row < profile.size()) profile[row] = std::max(profile[row], x);
  });
}

void outline_column_edges(const POLY_STEP& outline, const I2BOX& box, std::span<i32> upper, std::span<i32> lower,
                          std::span<i32> above, std::span<i32> below) {
  const SIDES sides(outline);
  const auto for_each_edge = [&](auto&& visit) {
    for_each_step(outline, [&](i32 x, i32 y, int code) {
      const auto column = static_cast<std::size_t>(column_of(x, code) - box.x0);
      // The length of `upper` stands for all four spans, so none may be shorter.
      if (!(code & 1) && column < upper.size()) visit(column, y, code == sides.upper);
    });
  };
  std::ranges::fill(upper, HIGHEST);
  std::ranges::fill(lower, LOWEST);
  std::ranges::fill(above, LOWEST);
  std::ranges::fill(below, HIGHEST);
  // Must be finished for all columns first, as the second pass tells by these edges which ink
  // reaches into the box.
  for_each_edge([&](std::size_t i, i32 y, bool is_upper) {
    if (is_upper && y > box.y1) below[i] = std::min(below[i], y);
    if (!is_upper && y < box.y0) above[i] = std::max(above[i], y);
  });
  for_each_edge([&](std::size_t i, i32 y, bool is_upper) {
    // For a box from 10 to 20 and ink from 5 to 8 and from 9 to 15, `above` is 8, so 5 is passed
    // over and 9 taken, which the clamp below makes 10.
    if (is_upper && y > above[i]) upper[i] = std::min(upper[i], y);
    if (!is_upper && y < below[i]) lower[i] = std::max(lower[i], y);
  });
  for (i32& y : upper) y = std::max<i32>(y, box.y0);
  for (i32& y : lower) y = std::min<i32>(y, box.y1);
}

void outline_row_ink(const POLY_STEP& outline, i32 lo, bool with_descendants, std::span<i32> profile) {
  poly_tree_visit<const POLY_BASE>(outline, [&](const POLY_BASE& node) {
    if (const POLY_STEP* chain = as_outline(&node)) add_widths(*chain, lo, profile, [](i32 x) { return x; });
    return with_descendants;
  });
}

void outline_row_fill_widths(const POLY_STEP& outline, const I2BOX& box, int depth, std::span<i32> profile) {
  constexpr int ALL = 255;
  const std::span<i32> rows =
      profile.first(std::min(profile.size(), static_cast<std::size_t>(std::max(box.height(), 0))));
  std::vector<std::pair<const POLY_STEP*, int>> open{{&outline, depth}};
  while (!open.empty()) {
    const auto [node, levels] = open.back();
    open.pop_back();
    // Clamping both ends clips the width: in a box from 10 to 20, ink from 5 to 14 gives 0 and 4.
    // Ink wholly to one side gives the same value twice and cancels.
    add_widths(*node, box.y0, rows, [&](i32 x) { return std::max(std::min<i32>(x, box.x1) - box.x0, 0); });
    if (levels < 1) continue;
    // Depth 0 takes the outline alone, 1 its direct children too; 255 is handed down unchanged and
    // so never runs out.
    for (const POLY_BASE* child : node->children)
      if (const POLY_STEP* inner = as_outline(child)) open.emplace_back(inner, levels < ALL ? levels - 1 : ALL);
  }
}

NEAREST_POINTS outline_nearest_point(const POLY_STEP& outline, I2COORD point) {
  NEAREST_POINTS nearest;
  nearest.b = point;
  i64 least = static_cast<i64>(1) << 62;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    const I2COORD p{static_cast<i16>(x), static_cast<i16>(y)};
    const i64 d = squared_distance(p, point);
    if (d >= least) return;
    least = d;
    nearest.a = p;
  });
  nearest.distance2 = clamp_i32(least);
  return nearest;
}

NEAREST_POINTS outline_nearest_points(const POLY_STEP& a, const POLY_STEP& b) {
  NEAREST_POINTS nearest;
  // nearest_of reads the guessed point before it looks at the length.
  if (a.count == 0 || b.count == 0) return nearest;
  const std::vector<I2COORD> from = points_of(a), to = points_of(b);
  i64 least = static_cast<i64>(1) << 62;
  std::size_t near = 0;
  for (std::size_t i = 0; i < from.size() && least > 0;) {
    near = nearest_of(to, from[i], near);
    const i64 d = squared_distance(from[i], to[near]);
    if (d < least) {
      least = d;
      nearest = {clamp_i32(d), from[i], to[near]};
    }
    // The next points are at most that much nearer.
    i += 1 + static_cast<std::size_t>(std::sqrt(d) - std::sqrt(least));
  }
  return nearest;
}

void outline_column_bounds(const POLY_STEP& outline, I2COORD point, i32& lo, i32& hi) {
  for_each_step(outline, [&](i32 x, i32 y, int) {
    if (x != point.x) return;
    // The outline's points themselves are left out: for point.y = 50 and points at 40 and 70, [0,
    // 100] becomes [41, 69].
    if (y > point.y && y <= hi)
      hi = y - 1;
    else if (y < point.y && y >= lo)
      lo = y + 1;
  });
}

bool outline_is_rectangular(const POLY_STEP& outline, I2COORD margins, int* sides) {
  constexpr f64 COVERED_SIDE = 0.7;
  constexpr f64 POINTS_AT_SIDES = 0.95;
  if (sides) *sides = 0;
  const I2BOX& box = outline.box;
  const i32 width = box.width(), height = box.height();
  const i64 area = std::abs(static_cast<i64>(outline.area));
  // Asks for a mean thickness of 10 pixels both ways: a box 200 wide needs an area of 2000.
  if (area < 10 * width || area < 10 * height) return false;

  i32 left = box.x0 + margins.x, right = box.x1 - margins.x, top = box.y0 + margins.y, bottom = box.y1 - margins.y;
  // Margins that overlap in a narrow box meet in its middle, after which no point counts as
  // interior.
  if (right < left) left = right = (left + right) / 2;
  if (bottom < top) top = bottom = (top + bottom) / 2;
  const SIDES code_of(outline);
  i32 points = 0, on_left = 0, on_right = 0, on_top = 0, on_bottom = 0;
  for_each_step(outline, [&](i32 x, i32 y, int code) {
    if (left < x && x < right && top < y && y < bottom) return;
    ++points;
    // A side counts just the steps that run its own way; steps across or back still count in
    // `points`.
    if (y <= top && code == code_of.upper)
      ++on_top;
    else if (y >= bottom && code == code_of.lower)
      ++on_bottom;
    if (x <= left && code == code_of.left)
      ++on_left;
    else if (x >= right && code == code_of.right)
      ++on_right;
  });
  const auto covers = [](i32 steps, i32 length) { return static_cast<f32>(steps) > dblmuldbl(length, COVERED_SIDE); };
  const int covered =
      covers(on_left, height) + covers(on_right, height) + covers(on_top, width) + covers(on_bottom, width);
  if (sides) *sides = covered;
  return covered == 4 && static_cast<f32>(points) > dblmuldbl(outline.count, POINTS_AT_SIDES);
}

bool outline_is_rounded_frame(const POLY_STEP& outline) {
  constexpr i32 LEAST_SIDE = 200;
  constexpr i32 BAND = 4;     // pixels along the box's sides
  constexpr i32 CORNER = 50;  // how far a rounded corner reaches, along both sides together
  constexpr i32 LEAST_POINTS = 201;
  constexpr f64 POINTS_THERE = 0.95;
  const I2BOX& box = outline.box;
  if (box.width() < LEAST_SIDE || box.height() < LEAST_SIDE) return false;
  i32 in_corners = 0, in_band = 0;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    const i32 from_side = std::min(x - box.x0, box.x1 - x), from_top = std::min(y - box.y0, box.y1 - y);
    // A point 20 and 25 pixels from two sides lies in a corner, as 45 < 50; one at 20 and 40
    // counts for neither and weighs against the 95 percent.
    if (from_side <= BAND || from_top <= BAND)
      ++in_band;
    else if (from_side + from_top < CORNER)
      ++in_corners;
  });
  return in_corners >= LEAST_POINTS && static_cast<f32>(in_corners + in_band) > dblmuldbl(outline.count, POINTS_THERE);
}

std::array<I2COORD, 4> outline_diagonal_extremes(const POLY_STEP& outline) {
  std::array<I2COORD, 4> extremes;
  // Stays the answer for all four when there are no steps.
  extremes.fill(outline.start);
  i32 sum_lo = HIGHEST, difference_lo = HIGHEST, sum_hi = LOWEST, difference_hi = LOWEST;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    const I2COORD p{static_cast<i16>(x), static_cast<i16>(y)};
    // As y grows downwards, a box from (0, 0) to (10, 6) has its sums 0 and 16 at top left and
    // bottom right, its differences -6 and 10 at bottom left and top right. set_quadrilateral
    // relies on this order and swaps 1 and 3 for inverse outlines.
    if (x + y < sum_lo) sum_lo = x + y, extremes[0] = p;
    if (x - y < difference_lo) difference_lo = x - y, extremes[1] = p;
    if (x + y > sum_hi) sum_hi = x + y, extremes[2] = p;
    if (x - y > difference_hi) difference_hi = x - y, extremes[3] = p;
  });
  return extremes;
}

}  // namespace zenk
