#include "host/image/grey_smoothing.h"

#include <algorithm>
#include <array>
#include <vector>

#include "host/base/steady_math.h"
#include "host/base/wide_code.h"

namespace zenk {
namespace {

constexpr i32 IN_WORD = 3;  // the first of four pixels is the highest byte of its word

// A row with one more pixel on both sides, which repeats the last one.
using ROW = std::vector<f32>;

void fetch_row(const u8* from, i32 width, ROW& row) {
  for (i32 i = 0; i < width; ++i) row[static_cast<std::size_t>(i + 1)] = from[i ^ IN_WORD];
  row.front() = row[1], row.back() = row[static_cast<std::size_t>(width)];
}

// The rows begin at the pixel left of the first one. `fall` is how fast a weight falls with the square of a difference.
ZENK_WIDE void smooth_row(const f32* above, const f32* own, const f32* below, i32 width, f32 fall,
                          i32* __restrict out) {
  constexpr f32 BESIDE = 0.60653066f, DIAGONAL = 0.36787944f;  // e to the power of -1/2 and -1
  for (i32 i = 0; i < width; ++i) {
    const f32 pixel = own[i + 1];
    f32 sum = pixel, weights = 1;
    const auto add = [&](f32 other, f32 nearness) {
      const f32 difference = other - pixel, weight = nearness * steady_expf(-difference * difference * fall);
      sum += weight * other, weights += weight;
    };
    add(above[i], DIAGONAL), add(above[i + 1], BESIDE), add(above[i + 2], DIAGONAL);
    add(own[i], BESIDE), add(own[i + 2], BESIDE);
    add(below[i], DIAGONAL), add(below[i + 1], BESIDE), add(below[i + 2], DIAGONAL);
    out[i] = static_cast<i32>(sum / weights + 0.5f);
  }
}

}  // namespace

PixPtr smoothed_grey(PIX* source, f32 noise) {
  const i32 width = pixGetWidth(source), height = pixGetHeight(source), stride = 4 * pixGetWpl(source);
  PixPtr result(pixCreateTemplate(source));
  if (!result) return result;
  const u8* const from = reinterpret_cast<const u8*>(pixGetData(source));
  u8* const to = reinterpret_cast<u8*>(pixGetData(result.get()));
  const auto pixels = [&](i32 y) { return from + std::ptrdiff_t{std::clamp(y, 0, height - 1)} * stride; };
  std::array<ROW, 3> rows;  // above, the row itself, below
  for (ROW& row : rows) row.resize(static_cast<std::size_t>(width) + 2);
  fetch_row(pixels(0), width, rows[1]);
  fetch_row(pixels(0), width, rows[2]);
  std::vector<i32> smooth(static_cast<std::size_t>(width));
  for (i32 y = 0; y < height; ++y) {
    std::rotate(rows.begin(), rows.begin() + 1, rows.end());
    fetch_row(pixels(y + 1), width, rows[2]);
    smooth_row(rows[0].data(), rows[1].data(), rows[2].data(), width, 1 / (2 * noise * noise), smooth.data());
    u8* const out = to + std::ptrdiff_t{y} * stride;
    for (i32 i = 0; i < width; ++i) out[i ^ IN_WORD] = static_cast<u8>(smooth[static_cast<std::size_t>(i)]);
  }
  return result;
}

}  // namespace zenk
