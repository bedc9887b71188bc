#include "host/image/grey_smoothing.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "host/base/steady_math.h"
#include "host/base/wide_code.h"

namespace zenk {
namespace {

using ROW = std::vector<f32>;

// What each pixel counts in the mean of another, and that one in its own: a pair is compared once. A row of pixels has
// one more on both sides, which repeats the last one; a pair stands where its left or upper pixel does, but for
// `rising`, which stands at the lower left one.
struct PAIRS {
  ROW falling, down, rising;  // from a row to the next one

  explicit PAIRS(std::size_t width) : falling(width), down(width), rising(width) {}
};

constexpr f32 BESIDE = 0.60653066f, DIAGONAL = 0.36787944f;  // e to the power of -1/2 and -1

// `fall` is how fast a weight falls with the square of a difference.
inline f32 weight_of(f32 a, f32 b, f32 nearness, f32 fall) {
  const f32 difference = a - b;
  return nearness * steady_expf(-difference * difference * fall);
}

ZENK_WIDE void weigh_level(const f32* row, i32 pairs, f32 fall, f32* __restrict level) {
  for (i32 i = 0; i < pairs; ++i) level[i] = weight_of(row[i], row[i + 1], BESIDE, fall);
}
ZENK_WIDE void weigh_down(const f32* upper, const f32* lower, i32 pairs, f32 fall, f32* __restrict falling,
                          f32* __restrict down, f32* __restrict rising) {
  for (i32 i = 0; i < pairs; ++i) {
    falling[i] = weight_of(upper[i], lower[i + 1], DIAGONAL, fall);
    down[i] = weight_of(upper[i], lower[i], BESIDE, fall);
    rising[i] = weight_of(upper[i + 1], lower[i], DIAGONAL, fall);
  }
}

ZENK_WIDE void fetch_row(const u8* from, i32 width, f32* __restrict row) {
  for (i32 i = 0; i < width; ++i) row[i] = from[i];
}

struct THREE_ROWS {
  ROW above, own, below;
};

// `level` holds the pairs within the row, `up` those with the row above, `down` those with the row below.
ZENK_WIDE void mix_row(const THREE_ROWS& rows, const ROW& level, const PAIRS& up, const PAIRS& down, i32 width,
                       u8* __restrict out) {
  const f32 *above = rows.above.data(), *own = rows.own.data(), *below = rows.below.data(), *beside = level.data();
  const f32 *up_falling = up.falling.data(), *up_down = up.down.data(), *up_rising = up.rising.data();
  const f32 *down_falling = down.falling.data(), *down_down = down.down.data(), *down_rising = down.rising.data();
  for (i32 i = 0; i < width; ++i) {
    f32 sum = own[i + 1], weights = 1;
    const auto add = [&](f32 other, f32 weight) { sum += weight * other, weights += weight; };
    add(above[i], up_falling[i]), add(above[i + 1], up_down[i + 1]), add(above[i + 2], up_rising[i + 1]);
    add(own[i], beside[i]), add(own[i + 2], beside[i + 1]);
    add(below[i], down_rising[i]), add(below[i + 1], down_down[i + 1]), add(below[i + 2], down_falling[i + 1]);
    out[i] = static_cast<u8>(static_cast<i32>(sum / weights + 0.5f));
  }
}

ZENK_WIDE void add_three(const u8* above, const u8* own, const u8* below, i32 width, u16* __restrict sums) {
  for (i32 i = 0; i < width; ++i) sums[i] = static_cast<u16>(above[i] + 2 * own[i] + below[i]);
}
// `sums` has one more on both sides.
ZENK_WIDE void mix_three(const u16* sums, i32 width, u8* __restrict out) {
  for (i32 i = 0; i < width; ++i) out[i] = static_cast<u8>((sums[i] + 2 * sums[i + 1] + sums[i + 2] + 8) / 16);
}

}  // namespace

bool blur_grey(const CImage& source, CImage& out) {
  const i32 width = source.width, height = source.height;
  CImage result;
  if (!result.Create(width, height, source.x_res, source.y_res, 8)) return false;
  std::vector<u16> sums(static_cast<std::size_t>(width) + 2);
  for (i32 y = 0; y < height; ++y) {
    add_three(source.row(std::max(y - 1, 0)), source.row(y), source.row(std::min(y + 1, height - 1)), width,
              sums.data() + 1);
    sums.front() = sums[1], sums.back() = sums[static_cast<std::size_t>(width)];
    mix_three(sums.data(), width, result.row(y));
  }
  out = std::move(result);
  return true;
}

bool smooth_grey(const CImage& source, f32 noise, CImage& out) {
  const i32 width = source.width, height = source.height;
  CImage result;
  if (!result.Create(width, height, source.x_res, source.y_res, 8)) return false;
  const f32 fall = 1 / (2 * noise * noise);
  const std::size_t size = static_cast<std::size_t>(width) + 2;
  THREE_ROWS rows{ROW(size), ROW(size), ROW(size)};
  ROW level(size);
  PAIRS up(size), down(size);
  const auto fetch = [&](i32 y, ROW& row) {
    fetch_row(source.row(std::clamp(y, 0, height - 1)), width, row.data() + 1);
    row.front() = row[1], row.back() = row[size - 2];
  };
  const auto weigh = [&](const ROW& upper, const ROW& lower, PAIRS& pairs) {
    weigh_down(upper.data(), lower.data(), width + 1, fall, pairs.falling.data(), pairs.down.data(),
               pairs.rising.data());
  };
  fetch(0, rows.above);
  fetch(0, rows.own);
  weigh(rows.above, rows.own, up);
  for (i32 y = 0; y < height; ++y) {
    fetch(y + 1, rows.below);
    weigh_level(rows.own.data(), width + 1, fall, level.data());
    weigh(rows.own, rows.below, down);
    mix_row(rows, level, up, down, width, result.row(y));
    std::swap(rows.above, rows.own);
    std::swap(rows.own, rows.below);
    std::swap(up, down);
  }
  out = std::move(result);
  return true;
}

}  // namespace zenk
