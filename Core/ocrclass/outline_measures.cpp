/*
 * Measures outlines by walking their steps: extents, flat rows, corners, widths, areas and
 * centres. for_each_step hands over the point where a step begins and its code; even codes are
 * horizontal, odd ones vertical. Widths and areas are sums over the sides, so no pixels are
 * needed, but their sign depends on which way round the outline runs. Sums and products that may
 * outgrow 32 bits are formed in 64.
 */
#include "Core/ocrclass/outline_measures.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "Core/ocrclass/chain_outline.h"
#include "host/statistics.h"

namespace zenk {

namespace {

// Equal for all points on a line parallel to `d`, so it tells how far beside that direction a
// point lies; dot_value tells how far along. Both are scaled by the length of `d`.
i64 cross_value(i32 x, i32 y, I2COORD d) { return static_cast<i64>(x) * d.y - static_cast<i64>(y) * d.x; }
i64 dot_value(i32 x, i32 y, I2COORD d) { return static_cast<i64>(x) * d.x + static_cast<i64>(y) * d.y; }

// Cross values fill 32 bits when both points lie in the far corners of their range.
i32 clamp_i32(i64 value) { return static_cast<i32>(std::clamp<i64>(value, -2147483647, 2147483647)); }

I2COORD to_point(i32 x, i32 y) { return {static_cast<i16>(x), static_cast<i16>(y)}; }

// The row from `first` to `last` that holds most horizontal steps, or `edge` when even that one holds few.
i16 fullest_row(const POLY_STEP& outline, i32 first, i32 last, i16 edge) {
  constexpr f64 FLAT_SHARE = 0.2;         // of the width
  constexpr std::size_t NEAR_ROWS = 512;  // taller outlines than letters need memory of their own
  std::array<i32, NEAR_ROWS> near;
  std::vector<i32> far;
  std::span<i32> steps;
  const auto rows = static_cast<std::size_t>(std::max(last - first + 1, 1));
  if (rows <= NEAR_ROWS) {
    steps = std::span(near).first(rows);
    std::fill(steps.begin(), steps.end(), 0);
  } else {
    far.resize(rows);
    steps = far;
  }
  for_each_step(outline, [&](i32, i32 y, int code) {
    // A row above `first` turns into a huge number as u32, so one comparison refuses rows on
    // either side.
    const auto row = static_cast<u32>(y - first);
    if ((code & 1) == 0 && row < rows) ++steps[row];
  });
  // Of equally full rows the uppermost wins. In a box 30 wide it needs more than 6 steps, or
  // `edge` is returned.
  const auto fullest = std::max_element(steps.begin(), steps.end());
  const bool is_flat = static_cast<f32>(*fullest) > dblmuldbl(outline.box.width(), FLAT_SHARE);
  return is_flat ? static_cast<i16>(first + (fullest - steps.begin())) : edge;
}

// Twice the first moments of an area, and the area itself: sums over its sides.
struct MOMENTS {
  i64 x2 = 0, y2 = 0, area = 0;

  void add(const POLY_STEP& outline) {
    for_each_step(outline, [&](i32 x, i32 y, int code) {
      const i64 along = 1 - (code & 2);  // +1 for the codes 0 and 1
      if (code & 1) {
        // Columns 4 to 6 over two rows give x2 = 2 * (36 - 16) = 40 and area = 2 * (6 - 4) = 4, up
        // to a common sign; outline_moments makes 40 / (2 * 4) = 5 of them.
        x2 += along * x * x;
        area += along * x;
      } else {
        y2 += along * y * y;
      }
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
  const i64 buckets = static_cast<i64>(std::min(lo.size(), hi.size()));
  if (buckets == 0 || direction.x == 0) return;
  const i64 half = direction.x / 2;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    // The row where a line through the point along `direction` meets x = 0, shifted by base /
    // direction.x and rounded. With direction (10, 1), base 0 and the point (20, 7) the cross
    // value is -50, so the bucket is (50 + 5) / 10 = 5.
    const i64 bucket = (base - cross_value(x, y, direction) + half) / direction.x;
    // Points beyond the buckets count in the first or last one. `lo` and `hi` are only widened, so
    // the caller has to fill them beforehand.
    const auto i = static_cast<std::size_t>(std::clamp<i64>(bucket, 0, buckets - 1));
    const i32 place = clamp_i32(dot_value(x, y, direction));
    lo[i] = std::min(lo[i], place);
    hi[i] = std::max(hi[i], place);
  });
}

UPPER_CORNERS outline_upper_corners(const POLY_STEP& outline) {
  UPPER_CORNERS corners{outline.start, outline.start};
  // One column weighs as much as two rows: on the left (0, 1) scores -1 and beats (1, 0) with -2,
  // but (0, 3) with -3 loses to it.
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
    // A point on the row itself counts both below and above. Extremes are only widened, so calls
    // for several outlines add up.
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
  // `a` pulls the row towards the bottom, `b` towards the top: a box from 10 to 30 with a = 1 and
  // b = 3 gives (60 + 2) / 4, cut to 15.
  const i32 row = weight == 0 ? (box.y0 + box.y1) / 2 : static_cast<i32>((sum + 0.5f * weight) / weight);
  // What lies beyond the row is as wide as the pixels next to it.
  const i32 pixels = b < a ? row : row - 1;
  i64 width = 0;
  for_each_step(outline, [&](i32 x, i32 y, int code) {
    // Steps up add their x and steps down subtract it: strokes from 2 to 5 and from 8 to 12 give 5
    // - 2 + 12 - 8 = 7.
    if (code == 1 && y - 1 == pixels) width += x;
    if (code == 3 && y == pixels) width -= x;
  });
  return static_cast<i32>(poly_test_flag(outline, POLY_INVERSE) ? -width : width);
}

i32 outline_area_in_box(const POLY_STEP& outline, const I2BOX& box) {
  if (!outline.box.overlaps(box)) return 0;
  i64 area = 0;
  for_each_step(outline, [&](i32 x, i32 y, int code) {
    if (code & 1) return;
    const i32 column = code == 0 ? x : x - 1;
    if (y <= box.y0 || column < box.x0 || column >= box.x1) return;
    const i32 height = std::min<i32>(y, box.y1) - box.y0;
    // Each step counts the height from the box's top down to it, and opposite steps subtract: a
    // bottom at 8 and a top at 3 in a box that starts at 0 leave 5. Steps below the box are cut to
    // its full height and cancel.
    area += code == 0 ? height : -height;
  });
  return static_cast<i32>(area);
}

i32 outline_points_in_box(const POLY_STEP& outline, const I2BOX& box) {
  if (!outline.box.overlaps(box) || outline.count == 0) return 0;
  const auto inside = [&](i32 x, i32 y) { return box.x0 <= x && x <= box.x1 && box.y0 <= y && y <= box.y1; };
  i32 steps = 0;
  bool from_inside = false;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    const bool now = inside(x, y);
    steps += now && from_inside;
    from_inside = now;
  });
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

  // Walks back from the start, so that an outline starting on the line knows from which side it
  // came. If it stays 0, all points lie on the line and nothing crosses.
  i64 side = 0;  // of the last point off the line
  OUTLINE_WALKER at(outline);
  for (i32 i = 0; i < outline.count && side == 0; ++i, at.previous()) side = beside(at.x, at.y);

  f64 score = 0;
  i64 last_beside = beside(outline.start.x, outline.start.y), last_along = along(outline.start.x, outline.start.y);
  const auto arrive = [&](i32 x, i32 y) {
    const i64 now_beside = beside(x, y), now_along = along(x, y);
    // Touching the line and leaving on the same side is no crossing. Here `last_beside` is 0 or
    // has the sign of `side`, so the divisor below cannot be 0.
    if ((now_beside > 0 && side < 0) || (now_beside < 0 && side > 0)) {
      const f64 share = static_cast<f64>(last_beside) / static_cast<f64>(last_beside - now_beside);
      const f64 crossing = (static_cast<f64>(last_along) + share * static_cast<f64>(now_along - last_along)) / length;
      // Crossings in opposite directions subtract, which leaves the signed length of the segment
      // inside the outline. From (0, 5) to (10, 5) with edges at x = 4 and 12, the second is held
      // at 10, and the score is 6 or -6.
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
  // Only direct children are added; one that runs the other way round takes its area and moments
  // off.
  if (with_children)
    for (const POLY_BASE* child : outline.children)
      if (const POLY_STEP* inner = as_outline(child)) sum.add(*inner);
  if (sum.area == 0) {
    const I2BOX& box = outline.box;
    return {static_cast<f32>(box.x0 + box.x1) / 2, static_cast<f32>(box.y0 + box.y1) / 2};
  }
  // The sums share the sign of the area, so it cancels and the way round does not matter.
  const f64 twice = 2.0 * static_cast<f64>(sum.area);
  return {static_cast<f32>(static_cast<f64>(sum.x2) / twice), static_cast<f32>(static_cast<f64>(sum.y2) / twice)};
}

}  // namespace zenk
