#include "Core/ocrclass/regions/polygon_areas.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/outline_measures.h"
#include "Core/ocrclass/records/vector_polygon.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

constexpr i32 NO_LOW = 2147483647, NO_HIGH = -2147483647 - 1;  // bounds where there is nothing

// The same question for rows and for columns: `across` numbers the lines, `along` runs along them. A side faces back
// when the interior of a polygon of positive area lies on its far side.
struct ROWS {
  static i32 across(I2COORD p) { return p.y; }
  static i32 along(I2COORD p) { return p.x; }
  static bool starts_interior(I2COORD v) { return v.y > 0; }  // down the left side, up the right
};
struct COLUMNS {
  static i32 across(I2COORD p) { return p.x; }
  static i32 along(I2COORD p) { return p.y; }
  static bool starts_interior(I2COORD v) { return v.x < 0; }  // left along the top, right along the bottom
};

// --- Bounds ---

// Calls visit(row, x) for each of the rows from lo to hi that the polygon's edges reach, their ends included. A
// horizontal edge gives both of its ends.
template <class VISIT>
void for_each_edge_row(const POLY_VECT& polygon, i32 lo, i32 hi, VISIT&& visit) {
  for_each_vector(polygon, [&](i32 x, i32 y, I2COORD v) {
    if (v.y == 0) {
      if (lo <= y && y < hi) visit(y, x), visit(y, x + v.x);
      return;
    }
    const i32 end = std::min(std::max(y, y + v.y) + 1, hi);
    for (i32 row = std::max(std::min(y, y + v.y), lo); row < end; ++row)
      visit(row, static_cast<i32>(x + 0.5 + static_cast<f64>(row - y) * v.x / v.y));
  });
}

template <class AXIS>
void inner_bounds(const POLY_VECT& polygon, const I2BOX& box, std::span<i32> low, std::span<i32> high) {
  const i32 first = AXIS::across(box.top_left()), end = AXIS::across(box.bottom_right());
  const i32 near = AXIS::along(box.top_left()), far = AXIS::along(box.bottom_right());
  if (first >= end) return;
  const auto lines = static_cast<std::size_t>(end - first);
  // Where the interior before the box ends last, and where the one behind it starts.
  std::vector<i32> ends_before(lines, NO_HIGH), starts_behind(lines, NO_LOW);
  std::fill_n(low.begin(), lines, NO_LOW);
  std::fill_n(high.begin(), lines, NO_HIGH);

  const auto for_each_crossing = [&](auto&& visit) {
    for_each_vector(polygon, [&](i32 x, i32 y, I2COORD v) {
      const I2COORD corner{static_cast<i16>(x), static_cast<i16>(y)};
      const i32 from = AXIS::across(corner), height = AXIS::across(v);
      const i32 stop = std::min(std::max(from, from + height), end);
      for (i32 line = std::max(std::min(from, from + height), first); line < stop; ++line) {
        const f64 at = AXIS::along(corner) + 0.5 + static_cast<f64>(line - from) * AXIS::along(v) / height;
        visit(static_cast<std::size_t>(line - first), static_cast<i32>(at), AXIS::starts_interior(v));
      }
    });
  };
  for_each_crossing([&](std::size_t i, i32 at, bool starts) {
    if (starts && at > far) starts_behind[i] = std::min(starts_behind[i], at);
    if (!starts && at < near) ends_before[i] = std::max(ends_before[i], at);
  });
  for_each_crossing([&](std::size_t i, i32 at, bool starts) {
    if (starts && at > ends_before[i]) low[i] = std::min(low[i], at);
    if (!starts && at < starts_behind[i]) high[i] = std::max(high[i], at);
  });
  for (std::size_t i = 0; i < lines; ++i) {
    low[i] = low[i] > far ? NO_LOW : std::max(low[i], near);
    high[i] = high[i] < near ? NO_HIGH : std::min(high[i], far);
  }
}

// --- Common areas ---

// An edge that is not vertical, from left to right.
struct SLOPE {
  f64 x0, y0, x1, y1;
  bool rightward;

  SLOPE(i32 from_x, i32 from_y, i32 to_x, i32 to_y)
      : x0(from_x), y0(from_y), x1(to_x), y1(to_y), rightward(from_x < to_x) {
    if (!rightward) std::swap(x0, x1), std::swap(y0, y1);
  }
  f64 at(f64 x) const { return y0 == y1 ? y0 : y0 + (x - x0) * (y1 - y0) / (x1 - x0); }
};

// Twice the signed area between the page's top and the upper one of the two edges, where they share columns. Summed
// over all pairs of two outlines it gives twice their common area.
f64 seg_pair_area(const SLOPE& p, const SLOPE& q) {
  const f64 left = std::max(p.x0, q.x0), right = std::min(p.x1, q.x1);
  if (left >= right) return 0;
  const f64 before = p.at(left) - q.at(left), after = p.at(right) - q.at(right);
  const f64 upper_left = std::min(p.at(left), q.at(left)), upper_right = std::min(p.at(right), q.at(right));
  f64 area = (upper_left + upper_right) * (right - left);
  if ((before < 0 && after > 0) || (before > 0 && after < 0)) {
    const f64 crossing = left + (right - left) * before / (before - after);
    area = (upper_left + p.at(crossing)) * (crossing - left) + (p.at(crossing) + upper_right) * (right - crossing);
  }
  return p.rightward == q.rightward ? area : -area;
}

// By their left ends.
std::vector<SLOPE> slopes_of(const POLY_VECT& polygon) {
  std::vector<SLOPE> slopes;
  for_each_vector(polygon, [&](i32 x, i32 y, I2COORD v) {
    if (v.x != 0) slopes.emplace_back(x, y, x + v.x, y + v.y);
  });
  std::ranges::sort(slopes, {}, &SLOPE::x0);
  return slopes;
}

i32 half(f64 sum) { return static_cast<i32>(std::lround(sum / 2)); }

// --- Outline check ---

// A vertical side on its way down the page.
struct SIDE {
  i32 x, top, bottom;
  bool starts_interior;
};

bool stands_before(const SIDE& a, const SIDE& b) {
  return std::pair(a.x, !a.starts_interior) < std::pair(b.x, !b.starts_interior);
}

}  // namespace

std::optional<I2BOX> vect_as_box(const POLY_VECT& polygon) {
  if (polygon.points.size() != 4) return std::nullopt;
  const I2COORD a = polygon.points[0], b = polygon.points[1], c = polygon.points[2], d = polygon.points[3];
  const bool upright = (a.x == 0 && b.y == 0) || (a.y == 0 && b.x == 0);
  if (!upright || a + c != I2COORD{} || b + d != I2COORD{}) return std::nullopt;
  return I2BOX(polygon.start, polygon.start + a + b);
}

bool vect_is_rectangular(const POLY_VECT& polygon, I2COORD margins) {
  constexpr f64 DENT = 0.2;  // of a side: so far an indentation may reach
  constexpr f64 SIDE_SHARE = 0.68, WHOLE_SHARE = 0.9;
  constexpr i32 WIDE_MARGIN = 11;
  const I2BOX& box = polygon.box;
  const i32 width = box.width(), height = box.height();
  if (polygon.points.empty() || height <= 0) return false;

  i32 mx = margins.x, my = margins.y;
  const auto widen_narrow_margins = [&] {
    if (width >= 5) mx = std::max(mx, 2);
    if (height >= 5) my = std::max(my, 2);
  };
  widen_narrow_margins();
  const i32 aspect = width * 100 / height;
  if ((aspect < 50 || aspect > 200) && std::max(mx, my) >= WIDE_MARGIN) {
    if (mx > my)
      mx /= 2, my *= 2;
    else
      my /= 2, mx *= 2;
    widen_narrow_margins();
  }
  i32 left = box.x0 + mx, right = box.x1 - mx, top = box.y0 + my, bottom = box.y1 - my;
  if (right < left) left = right = (left + right) / 2;
  if (bottom < top) top = bottom = (top + bottom) / 2;

  I2BOX dent;
  bool deep_dent = false;
  i32 at_left = 0, at_right = 0, at_top = 0, at_bottom = 0;
  for_each_vector(polygon, [&](i32 x, i32 y, I2COORD v) {
    if (left < x && x < right && top < y && y < bottom) {
      dent |= I2COORD{static_cast<i16>(x), static_cast<i16>(y)};
      return;
    }
    deep_dent |= static_cast<f32>(dent.width()) > dblmuldbl(DENT, width) &&
                 static_cast<f32>(dent.height()) > dblmuldbl(DENT, height);
    dent = {};
    if (y <= top) at_top -= v.x;
    if (x <= left) at_left += v.y;
    if (y >= bottom) at_bottom += v.x;
    if (x >= right) at_right -= v.y;
  });
  const auto covers = [](i32 part, f64 share, i32 whole) { return static_cast<f32>(part) > dblmuldbl(share, whole); };
  return !deep_dent && covers(at_left + at_right + at_top + at_bottom, WHOLE_SHARE, 2 * (width + height)) &&
         covers(at_left, SIDE_SHARE, height) && covers(at_right, SIDE_SHARE, height) &&
         covers(at_top, SIDE_SHARE, width) && covers(at_bottom, SIDE_SHARE, width);
}

void vect_column_bounds(const POLY_VECT& polygon, I2COORD point, i32& lo, i32& hi) {
  for_each_vector(polygon, [&](i32 x, i32 y, I2COORD v) {
    if ((x < point.x) == (x + v.x < point.x)) return;
    const i32 edge = y + static_cast<i32>(static_cast<i64>(point.x - x) * v.y / v.x);
    if (edge < point.y) lo = std::max(lo, edge + 1);
    if (edge > point.y) hi = std::min(hi, edge - 1);
  });
}

// Each edge counts with the row of its end. On a polygon of positive area the upper sides run to the left and the lower
// ones to the right; of edges that reach out of the box's columns, each mode takes its own.
void vect_trim_box_to_edges(const POLY_VECT& polygon, I2BOX& box, BOX_EDGE edge) {
  i32 row = edge == BOX_EDGE::TOP ? box.y1 : box.y0;
  for_each_vector(polygon, [&](i32 x, i32 y, I2COORD v) {
    const i32 end_x = x + v.x, end_y = y + v.y;
    if (edge == BOX_EDGE::TOP) {
      if (x > box.x0 && end_x < box.x1 && end_y >= box.y0) row = std::min(row, end_y);
    } else if (end_x > box.x0 && x < box.x1 && end_y <= box.y1) {
      row = std::max(row, end_y);
    }
  });
  (edge == BOX_EDGE::TOP ? box.y0 : box.y1) = clamp_i16(row);
}

void vect_row_min_x(const POLY_VECT& polygon, i32 lo, std::span<i32> profile) {
  for_each_edge_row(polygon, lo, lo + static_cast<i32>(profile.size()), [&](i32 row, i32 x) {
    i32& least = profile[row - lo];
    least = std::min(least, x);
  });
}

void vect_row_max_x(const POLY_VECT& polygon, i32 lo, std::span<i32> profile) {
  for_each_edge_row(polygon, lo, lo + static_cast<i32>(profile.size()), [&](i32 row, i32 x) {
    i32& most = profile[row - lo];
    most = std::max(most, x);
  });
}

void vect_row_inner_bounds(const POLY_VECT& polygon, const I2BOX& box, std::span<i32> left, std::span<i32> right) {
  inner_bounds<ROWS>(polygon, box, left, right);
}

void vect_column_inner_bounds(const POLY_VECT& polygon, const I2BOX& box, std::span<i32> top, std::span<i32> bottom) {
  inner_bounds<COLUMNS>(polygon, box, top, bottom);
}

i32 vect_overlap(const POLY_VECT& a, const POLY_VECT& b) {
  if (!a.box.overlaps(b.box)) return 0;
  const std::vector<SLOPE> slopes = slopes_of(b);
  f64 sum = 0;
  for (const SLOPE& p : slopes_of(a))
    for (const SLOPE& q : slopes) {
      if (q.x0 >= p.x1) break;
      sum += seg_pair_area(p, q);
    }
  return half(sum);
}

i32 vect_area_in_box(const POLY_VECT& polygon, const I2BOX& box) {
  if (!polygon.box.overlaps(box)) return 0;
  const SLOPE top(box.x1, box.y0, box.x0, box.y0), bottom(box.x0, box.y1, box.x1, box.y1);
  f64 sum = 0;
  for_each_vector(polygon, [&](i32 x, i32 y, I2COORD v) {
    if (v.x == 0) return;
    const SLOPE edge(x, y, x + v.x, y + v.y);
    sum += seg_pair_area(edge, top) + seg_pair_area(edge, bottom);
  });
  return half(sum);
}

i32 poly_area_in_box(const POLY_BASE& node, const I2BOX& box) {
  if (const POLY_STEP* outline = as_outline(&node)) return outline_area_in_box(*outline, box);
  const POLY_VECT* polygon = as_polygon(&node);
  return polygon ? vect_area_in_box(*polygon, box) : 0;
}

bool vect_box_covered(const POLY_VECT& polygon, const I2BOX& box) {
  if (!polygon.box.contains(box)) return false;
  return box.is_empty() || vect_area_in_box(polygon, box) == box.width() * box.height();
}

// Goes down the page from row of corners to row of corners, with the sides that pass the band between two of them.
OUTLINE_CHECK vect_check_outline(const POLY_VECT& polygon) {
  I2COORD sum;
  bool diagonal = false;
  std::vector<i32> rows;
  std::vector<SIDE> sides;
  for_each_vector(polygon, [&](i32 x, i32 y, I2COORD v) {
    sum += v;
    diagonal |= v.x != 0 && v.y != 0;
    rows.push_back(y);
    if (v.y != 0) sides.push_back({x, std::min(y, y + v.y), std::max(y, y + v.y), (v.y > 0) == (polygon.area > 0)});
  });
  if (sum != I2COORD{} || polygon.box.height() <= 0 || rows.empty()) return OUTLINE_OPEN;
  if (diagonal) return OUTLINE_DIAGONAL;
  std::ranges::sort(rows);
  rows.erase(std::ranges::unique(rows).begin(), rows.end());
  std::ranges::sort(sides, {}, &SIDE::top);

  std::vector<SIDE> band;  // from left to right
  std::vector<std::pair<i32, i32>> spans, spans_above;
  bool several = false;
  auto next = sides.begin();
  for (std::size_t k = 0; k + 1 < rows.size(); ++k) {
    std::erase_if(band, [&](const SIDE& side) { return side.bottom <= rows[k]; });
    for (; next != sides.end() && next->top == rows[k]; ++next)
      band.insert(std::ranges::upper_bound(band, *next, stands_before), *next);

    spans.clear();
    i32 width = 0;
    for (std::size_t i = 0; i < band.size(); i += 2) {
      if (i + 1 == band.size() || !band[i].starts_interior || band[i + 1].starts_interior) return OUTLINE_CROSSED;
      spans.emplace_back(band[i].x, band[i + 1].x);
      width += band[i + 1].x - band[i].x;
    }
    if (width == 0) return OUTLINE_BROKEN;
    bool touches = k == 0;
    for (std::size_t i = 0, j = 0; !touches && i < spans.size() && j < spans_above.size();) {
      touches = std::max(spans[i].first, spans_above[j].first) < std::min(spans[i].second, spans_above[j].second);
      spans[i].second < spans_above[j].second ? ++i : ++j;
    }
    if (!touches) return OUTLINE_BROKEN;
    several |= spans.size() > 1;
    spans.swap(spans_above);
  }
  return several ? OUTLINE_SPANS : OUTLINE_SIMPLE;
}

}  // namespace zenk
