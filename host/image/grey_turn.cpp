#include "host/image/grey_turn.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "host/base/wide_code.h"

namespace zenk {
namespace {

constexpr i32 PART_BITS = 4, PARTS = 1 << PART_BITS;  // of a pixel

// Where the pixels of a row come from.
struct SOURCES {
  std::vector<i32> x, y;  // in sixteenths, from the middle
  explicit SOURCES(i32 width) : x(static_cast<std::size_t>(width)), y(x.size()) {}
};

ZENK_WIDE void find_sources(i32 middle, f32 down, f32 sine, f32 cosine, SOURCES& sources) {
  const i32 width = static_cast<i32>(sources.x.size());
  i32 *x = sources.x.data(), *y = sources.y.data();
  const f32 down_cosine = down * cosine, down_sine = down * sine;
  for (i32 i = 0; i < width; ++i) {
    const f32 across = static_cast<f32>(middle - i);
    x[i] = static_cast<i32>(-across * cosine - down_sine);
    y[i] = static_cast<i32>(-down_cosine + across * sine);
  }
}

// Mixes pixels that lie between neighbours in two rows; `x` and `y` tell where between them.
ZENK_WIDE void mix_stretch(const u8* upper, const u8* lower, const i32* x, const i32* y, i32 count,
                           u8* __restrict out) {
  for (i32 i = 0; i < count; ++i) {
    const i32 right = x[i] & (PARTS - 1), below = y[i] & (PARTS - 1);
    const i32 top = (PARTS - right) * upper[i] + right * upper[i + 1];
    const i32 bottom = (PARTS - right) * lower[i] + right * lower[i + 1];
    out[i] = static_cast<u8>(((PARTS - below) * top + below * bottom + 128) >> 8);
  }
}

}  // namespace

PixPtr turned_grey(PIX* source, f32 radians, u8 outside) {
  const i32 width = pixGetWidth(source), height = pixGetHeight(source);
  const f32 sine = static_cast<f32>(PARTS * std::sin(radians)), cosine = static_cast<f32>(PARTS * std::cos(radians));
  PixPtr result(pixCreateTemplateNoInit(source));
  if (!result) return result;
  pixEndianByteSwap(source);  // rows of bytes from left to right
  const i32 middle_x = width / 2, middle_y = height / 2, stride = 4 * pixGetWpl(source);
  const u8* const from = reinterpret_cast<const u8*>(pixGetData(source));
  u8* out = reinterpret_cast<u8*>(pixGetData(result.get()));
  SOURCES sources(width);
  const i32 *const x = sources.x.data(), *const y = sources.y.data();
  for (i32 row = 0; row < height; ++row, out += stride) {
    find_sources(middle_x, static_cast<f32>(middle_y - row), sine, cosine, sources);
    std::fill(std::fill_n(out, width, outside), out + stride, u8{0});
    // Angles are small: long stretches come from neighbouring pixels of one row.
    for (i32 i = 0, end = 0; i < width; i = end) {
      const i32 shift = (x[i] >> PART_BITS) - i, down = y[i] >> PART_BITS;
      while (end < width && (x[end] >> PART_BITS) - end == shift && y[end] >> PART_BITS == down) ++end;
      const i32 first_x = middle_x + shift, source_y = middle_y + down;  // where the row's first pixel would come from
      const i32 first = std::max(i, -first_x), last = std::min(end, width - 1 - first_x);
      if (source_y < 0 || source_y >= height - 1 || first >= last) continue;
      const u8* const upper = from + std::ptrdiff_t{source_y} * stride + first_x + first;
      mix_stretch(upper, upper + stride, x + first, y + first, last - first, out + first);
    }
  }
  pixEndianByteSwap(source);
  pixEndianByteSwap(result.get());
  return result;
}

}  // namespace zenk
