#include "Engine/classifiers/csel/accent_measure.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <vector>

namespace zenk {
namespace {

constexpr i32 WORD_BITS = 32;

struct MARK_AREA {
  const GLYPH_BITS& glyph;
  i32 left = 0, right = 0, top = 0, bottom = 0;

  bool ink(i32 x, i32 y) const {
    const i32 stride = (glyph.width + WORD_BITS - 1) / WORD_BITS;
    return glyph.rows[y * stride + x / WORD_BITS] << x % WORD_BITS >> (WORD_BITS - 1);
  }
};

// The rows above the gap between mark and letter or, where they touch, above the thinnest row in the upper half.
MARK_AREA find_mark(const GLYPH_BITS& glyph, const GLYPH_FEATURES& features) {
  MARK_AREA area{glyph, features.left, features.left + features.width, features.top, features.top};
  const i32 least = std::max(1, features.height / 12), half = features.height / 2;
  i32 fewest = features.width + 1;
  for (i32 row = least; row <= half && fewest > 0; ++row) {
    i32 ink = 0;
    for (i32 x = area.left; x < area.right; ++x) ink += area.ink(x, features.top + row);
    if (ink < fewest) fewest = ink, area.bottom = features.top + row;
  }
  const auto is_blank = [&](i32 x) {
    for (i32 y = area.top; y < area.bottom; ++y)
      if (area.ink(x, y)) return false;
    return true;
  };
  while (area.left < area.right && is_blank(area.left)) ++area.left;
  while (area.left < area.right && is_blank(area.right - 1)) --area.right;
  return area;
}

// The width of the letter's ink half-way between mark and foot.
i32 stroke_below(const MARK_AREA& mark, const GLYPH_FEATURES& features) {
  const i32 y = (mark.bottom + features.top + features.height) / 2;
  i32 ink = 0;
  for (i32 x = features.left; x < features.left + features.width; ++x) ink += mark.ink(x, y);
  return ink;
}

struct MARK_SHAPE {
  f64 wide = 0;     // width / height
  f64 slope = 0;    // -1 rises to the right, 1 falls
  f64 spreads = 0;  // how much farther from its middle the ink lies in the lower half than in the upper, in widths
  f64 gap = 0;      // share of the columns between its parts
  f64 middle = 0;   // ink share of the middle
};

MARK_SHAPE measure(const MARK_AREA& area) {
  const i32 width = area.right - area.left, height = area.bottom - area.top;
  f64 n = 0, x = 0, y = 0, xx = 0, yy = 0, xy = 0;
  std::vector<i32> columns(static_cast<std::size_t>(width));
  for (i32 v = 0; v < height; ++v)
    for (i32 u = 0; u < width; ++u)
      if (area.ink(area.left + u, area.top + v)) {
        ++n, x += u, y += v, xx += u * u, yy += v * v, xy += u * v;
        ++columns[u];
      }
  x /= n, y /= n;
  MARK_SHAPE shape;
  shape.wide = 1. * width / height;
  shape.gap = 1. * static_cast<f64>(std::ranges::count(columns, 0)) / width;
  const f64 spread_x = xx / n - x * x, spread_y = yy / n - y * y;
  if (spread_x > 0 && spread_y > 0) shape.slope = (xy / n - x * y) / std::sqrt(spread_x * spread_y);
  std::array<f64, 2> off{}, count{};
  f64 in_middle = 0, middle = 0;
  for (i32 v = 0; v < height; ++v)
    for (i32 u = 0; u < width; ++u) {
      const bool ink = area.ink(area.left + u, area.top + v);
      if (3 * u + 2 > width && 3 * u + 1 < 2 * width && 3 * v + 2 > height && 3 * v + 1 < 2 * height)
        ++middle, in_middle += ink;
      if (!ink || 2 * v + 1 == height) continue;
      const std::size_t half = 2 * v + 1 > height;
      ++count[half], off[half] += std::abs(u - x);
    }
  if (count[0] > 0 && count[1] > 0) shape.spreads = (off[1] / count[1] - off[0] / count[0]) / width;
  shape.middle = middle > 0 ? in_middle / middle : 1;
  return shape;
}

}  // namespace

u8 csel_measure_marks(const GLYPH_BITS& glyph, const GLYPH_FEATURES& features, u8 allowed) {
  constexpr i32 LARGEST = 724;
  if (std::popcount(static_cast<u8>(allowed & ~MARK_BREVE)) < 2) return allowed;
  if (features.width <= 0 || features.width >= LARGEST || features.height >= LARGEST) return 0;
  const MARK_AREA area = find_mark(glyph, features);
  if (area.left >= area.right || area.top >= area.bottom) return 0;
  const MARK_SHAPE shape = measure(area);
  const i32 stroke = stroke_below(area, features);
  // A dot is hardly wider than the stroke below it, and no slanted stroke itself.
  const bool is_dot =
      2 * (area.right - area.left) <= 3 * stroke + 2 && std::abs(shape.slope) < 0.5 && shape.middle > 0.6;
  struct LIKENESS {
    u8 mark;
    f64 value;
  };
  const LIKENESS likenesses[] = {
      {MARK_DIAERESIS, shape.gap > 0.1 ? 2. : -1.},
      {MARK_ACUTE, -shape.slope},
      {MARK_GRAVE, shape.slope},
      {MARK_CIRCUMFLEX, 0.3 + 4 * shape.spreads},
      {MARK_BREVE, 0.3 - 4 * shape.spreads},
      {MARK_TILDE, shape.wide > 1.8 ? 0.6 : 0},
      {MARK_RING, shape.middle < 0.5 && shape.wide < 1.6 ? 0.9 : 0},
      {MARK_DOT, is_dot ? 0.9 : 0},
  };
  LIKENESS best{0, -1};
  for (const LIKENESS& one : likenesses)
    if ((allowed & one.mark) && one.value > best.value) best = one;
  return best.mark;
}

}  // namespace zenk
