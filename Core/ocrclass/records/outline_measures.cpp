#include "Core/ocrclass/records/outline_measures.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

i64 cross_value(i32 x, i32 y, I2COORD d) { return static_cast<i64>(x) * d.y - static_cast<i64>(y) * d.x; }
i64 dot_value(i32 x, i32 y, I2COORD d) { return static_cast<i64>(x) * d.x + static_cast<i64>(y) * d.y; }

// Cross values fill 32 bits when both points lie in the far corners of their range.
i32 clamp_i32(i64 value) { return static_cast<i32>(std::clamp<i64>(value, -2147483647, 2147483647)); }

I2COORD to_point(i32 x, i32 y) { return {static_cast<i16>(x), static_cast<i16>(y)}; }

// Steps turn this way and that without a pattern that a processor could foresee, so the loops over whole outlines take
// every step the same way, with factors of 0 in place of branches.

// The row from `first` to `last` that holds most horizontal steps, or `edge` when even that one holds few.
i16 fullest_row(const POLY_STEP& outline, i32 first, i32 last, i16 edge) {
  constexpr f64 FLAT_SHARE = 0.2;  // of the width
  constexpr u32 NEAR_ROWS = 512;   // taller outlines than letters need memory of their own
  const u32 rows = static_cast<u32>(std::max(last - first + 1, 1));
  std::array<i32, NEAR_ROWS + 1> near;
  std::vector<i32> far;
  std::span<i32> steps;  // of each row, and of all others behind them
  if (rows <= NEAR_ROWS) {
    steps = std::span(near).first(rows + 1);
    std::fill(steps.begin(), steps.end(), 0);
  } else {
    far.resize(rows + 1);
    steps = far;
  }
  for_each_step(outline,
                [&](i32, i32 y, int code) { steps[std::min(static_cast<u32>(y - first), rows)] += ~code & 1; });
  const auto fullest = std::max_element(steps.begin(), steps.end() - 1);
  const bool is_flat = static_cast<f32>(*fullest) > dblmuldbl(outline.box.width(), FLAT_SHARE);
  return is_flat ? static_cast<i16>(first + (fullest - steps.begin())) : edge;
}

// The vectors of the four steps of a byte of codes in one: x + 65536 y.
constexpr std::array<i32, 256> BYTE_VECTORS = [] {
  std::array<i32, 256> vectors{};
  for (int codes = 0; codes < 256; ++codes)
    for (int i = 0; i < 8; i += 2) {
      const I2COORD step = step_vector(codes >> i);
      vectors[codes] += step.x + 65536 * step.y;
    }
  return vectors;
}();

// Walks the outline with step(x, y, code), but where it is so far from the box that the next steps cannot get there, it
// takes them in one: leap(x, y, x afterwards). Large outlines are asked about many small boxes.
template <class STEP, class LEAP>
void walk_by_box(const POLY_STEP& outline, const I2BOX& box, STEP&& step, LEAP&& leap) {
  constexpr i32 STRIDE = 32;  // steps
  i32 x = outline.start.x, y = outline.start.y;
  const u8* bytes = outline.steps.data();
  for (i32 left = outline.count; left > 0; left -= STRIDE) {
    const bool is_far = std::max({box.x0 - x, x - box.x1, box.y0 - y, y - box.y1}) > STRIDE;
    if (is_far && left >= STRIDE) {
      i32 vector = 0;
      for (i32 i = 0; i < STRIDE / 4; ++i) vector += BYTE_VECTORS[*bytes++];
      const i32 dx = static_cast<i16>(vector);
      leap(x, y, x + dx);
      x += dx;
      y += (vector - dx) / 65536;
      continue;
    }
    const i32 n = std::min(left, STRIDE);
    u32 codes = 0;
    for (i32 i = 0; i < n; ++i) {
      if ((i & 3) == 0) codes = *bytes++;
      const int code = codes & 3;
      codes >>= 2;
      step(x, y, code);
      x += step_vector(code).x;
      y += step_vector(code).y;
    }
  }
}

// Twice the first moments of an area, and the area itself: sums over its sides.
struct MOMENTS {
  i64 x2 = 0, y2 = 0, area = 0;

  void add(const POLY_STEP& outline) {
    for_each_step(outline, [&](i32 x, i32 y, int code) {
      const I2COORD step = step_vector(code);
      const i64 width = -step.y * x;  // of the row, as far as this side bounds it
      area += width;
      x2 += width * x;
      y2 += static_cast<i64>(step.x) * y * y;
    });
  }
};

}  // namespace

EXTENT outline_project_extent(const POLY_STEP& outline, I2COORD direction) {
  i64 lo = cross_value(outline.start.x, outline.start.y, direction), hi = lo;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    const i64 place = cross_value(x, y, direction);
    lo = std::min(lo, place);
    hi = std::max(hi, place);
  });
  return {clamp_i32(lo), clamp_i32(hi)};
}

EXTENT outline_project_extent_rows(const POLY_STEP& outline, I2COORD direction, i32 y_lo, i32 y_hi) {
  EXTENT extent;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    if (y < y_lo || y > y_hi) return;
    const i32 place = clamp_i32(cross_value(x, y, direction));
    extent.lo = std::min(extent.lo, place);
    extent.hi = std::max(extent.hi, place);
  });
  return extent;
}

void outline_slanted_profile(const POLY_STEP& outline, I2COORD direction, i32 base, std::span<i32> lo,
                             std::span<i32> hi) {
  assert(direction.x != 0);
  const i64 buckets = static_cast<i64>(std::min(lo.size(), hi.size()));
  if (buckets == 0 || direction.x == 0) return;
  const i64 half = direction.x / 2;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    const i64 bucket = (base - cross_value(x, y, direction) + half) / direction.x;
    const auto i = static_cast<std::size_t>(std::clamp<i64>(bucket, 0, buckets - 1));
    const i32 place = clamp_i32(dot_value(x, y, direction));
    lo[i] = std::min(lo[i], place);
    hi[i] = std::max(hi[i], place);
  });
}

UPPER_CORNERS outline_upper_corners(const POLY_STEP& outline) {
  UPPER_CORNERS corners{outline.start, outline.start};
  i32 left = -2 * outline.start.x - outline.start.y, right = 2 * outline.start.x - outline.start.y;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    if (-2 * x - y > left) left = -2 * x - y, corners.left = to_point(x, y);
    if (2 * x - y > right) right = 2 * x - y, corners.right = to_point(x, y);
  });
  return corners;
}

i16 outline_robust_top(const POLY_STEP& outline) {
  const I2BOX& box = outline.box;
  return fullest_row(outline, box.y0, (box.y0 + box.y1) / 2, box.y0);
}

i16 outline_robust_bottom(const POLY_STEP& outline) {
  const I2BOX& box = outline.box;
  return fullest_row(outline, (box.y0 + box.y1) / 2, box.y1, box.y1);
}

f64 outline_mean_x(const POLY_STEP& outline) {
  if (outline.count == 0) return (outline.box.x0 + outline.box.x1) / 2.0;
  i64 sum = 0;
  for_each_step(outline, [&](i32 x, i32, int) { sum += x; });
  return static_cast<f64>(sum) / outline.count;
}

void outline_extremes_about_row(const POLY_STEP& outline, i32 row, ROW_EXTREMES& extremes, bool low_ties) {
  // `outward` is 1 to the right and -1 to the left, `downward` 1 where the lower of two points wins.
  const auto widen = [](I2COORD& extreme, i32 x, i32 y, i32 outward, i32 downward) {
    const i32 beyond = (x - extreme.x) * outward;
    if (beyond > 0 || (beyond == 0 && (y - extreme.y) * downward > 0)) extreme = to_point(x, y);
  };
  const i32 below = low_ties ? 1 : -1;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    if (y >= row) {
      widen(extremes.right_below, x, y, 1, below);
      widen(extremes.left_below, x, y, -1, below);
    }
    if (y <= row) {
      widen(extremes.right_above, x, y, 1, -1);
      widen(extremes.left_above, x, y, -1, -1);
    }
  });
}

i32 outline_row_run_width(const POLY_STEP& outline, const I2BOX& box, i32 a, i32 b) {
  const f32 weight = static_cast<f32>(a) + static_cast<f32>(b);
  const f32 sum = static_cast<f32>(box.y1) * static_cast<f32>(a) + static_cast<f32>(box.y0) * static_cast<f32>(b);
  const i32 row = weight == 0 ? (box.y0 + box.y1) / 2 : static_cast<i32>((sum + 0.5f * weight) / weight);
  // What lies beyond the row is as wide as the pixels next to it.
  const i32 pixels = b < a ? row : row - 1;
  i64 width = 0;
  for_each_step(outline, [&](i32 x, i32 y, int code) {
    if (y - (code == 1) == pixels) width -= step_vector(code).y * x;
  });
  return static_cast<i32>(poly_test_flag(outline, POLY_INVERSE) ? -width : width);
}

i32 outline_area_in_box(const POLY_STEP& outline, const I2BOX& box) {
  if (!outline.box.overlaps(box)) return 0;
  const u32 width = static_cast<u32>(box.width());
  i64 area = 0;
  const auto step = [&](i32 x, i32 y, int code) {
    const u32 column = static_cast<u32>(x - (code == 2) - box.x0);
    const i32 height = std::clamp(y - box.y0, 0, box.height());
    area += step_vector(code).x * (column < width) * height;
  };
  const auto leap = [&](i32 x, i32 y, i32 next_x) {
    const i32 columns = std::clamp<i32>(next_x, box.x0, box.x1) - std::clamp<i32>(x, box.x0, box.x1);
    if (y > box.y0) area += static_cast<i64>(columns) * box.height();
  };
  walk_by_box(outline, box, step, leap);
  return static_cast<i32>(area);
}

i32 outline_points_in_box(const POLY_STEP& outline, const I2BOX& box) {
  if (!outline.box.overlaps(box) || outline.count == 0) return 0;
  const auto inside = [&](i32 x, i32 y) { return box.x0 <= x && x <= box.x1 && box.y0 <= y && y <= box.y1; };
  i32 steps = 0;
  bool from_inside = false;
  const auto step = [&](i32 x, i32 y, int) {
    const bool now = inside(x, y);
    steps += now && from_inside;
    from_inside = now;
  };
  walk_by_box(outline, box, step, [](i32, i32, i32) {});
  return steps + (from_inside && inside(outline.start.x, outline.start.y));  // the last step
}

f32 outline_segment_score(const POLY_STEP& outline, I2COORD p1, I2COORD p2) {
  if (p1 == p2 || outline.count == 0) return 0;
  I2BOX reach(p1, p2);
  reach.outset(reach.width() == 0, reach.height() == 0);
  if (!outline.box.overlaps(reach)) return 0;

  const i32 dx = p2.x - p1.x, dy = p2.y - p1.y;
  const f64 length = std::sqrt(static_cast<f64>(dx) * dx + static_cast<f64>(dy) * dy);
  // Times the length: how far beside the segment's line a point lies, and how far along it. Exact, so points on the
  // line are known as such.
  const auto beside = [&](i32 x, i32 y) {
    return static_cast<i64>(dx) * (y - p1.y) - static_cast<i64>(dy) * (x - p1.x);
  };
  const auto along = [&](i32 x, i32 y) {
    return static_cast<i64>(dx) * (x - p1.x) + static_cast<i64>(dy) * (y - p1.y);
  };

  i64 side = 0;  // of the last point off the line
  OUTLINE_WALKER at(outline);
  for (i32 i = 0; i < outline.count && side == 0; ++i, at.previous()) side = beside(at.x, at.y);

  f64 score = 0;
  i64 last_beside = beside(outline.start.x, outline.start.y), last_along = along(outline.start.x, outline.start.y);
  const auto arrive = [&](i32 x, i32 y) {
    const i64 now_beside = beside(x, y), now_along = along(x, y);
    if ((now_beside > 0 && side < 0) || (now_beside < 0 && side > 0)) {
      const f64 share = static_cast<f64>(last_beside) / static_cast<f64>(last_beside - now_beside);
      const f64 crossing = (static_cast<f64>(last_along) + share * static_cast<f64>(now_along - last_along)) / length;
      const f64 held = std::clamp(crossing, 0.0, length);
      score += now_beside > 0 ? held : -held;
    }
    if (now_beside != 0) side = now_beside;
    last_beside = now_beside;
    last_along = now_along;
  };
  for_each_step(outline, [&](i32 x, i32 y, int) { arrive(x, y); });
  arrive(outline.start.x, outline.start.y);
  return static_cast<f32>(score);
}

F4COORD outline_moments(const POLY_STEP& outline, bool with_children) {
  MOMENTS sum;
  sum.add(outline);
  if (with_children)
    for (const POLY_BASE* child : outline.children)
      if (const POLY_STEP* inner = as_outline(child)) sum.add(*inner);
  if (sum.area == 0) {
    const I2BOX& box = outline.box;
    return {static_cast<f32>(box.x0 + box.x1) / 2, static_cast<f32>(box.y0 + box.y1) / 2};
  }
  const f64 twice = 2.0 * static_cast<f64>(sum.area);
  return {static_cast<f32>(static_cast<f64>(sum.x2) / twice), static_cast<f32>(static_cast<f64>(sum.y2) / twice)};
}

}  // namespace zenk
