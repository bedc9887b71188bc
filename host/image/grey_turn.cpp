#include "host/image/grey_turn.h"

#include <cmath>
#include <vector>

#include "host/base/wide_code.h"

namespace zenk {
namespace {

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

}  // namespace

PixPtr turned_grey(PIX* source, f32 radians, u8 outside) {
  constexpr i32 PARTS = 16;
  const i32 width = pixGetWidth(source), height = pixGetHeight(source);
  const f32 sine = static_cast<f32>(PARTS * std::sin(radians)), cosine = static_cast<f32>(PARTS * std::cos(radians));
  PixPtr result(pixCreateTemplate(source));
  if (!result) return result;
  const i32 middle_x = width / 2, middle_y = height / 2, stride = 4 * pixGetWpl(source);
  const u8* const from = reinterpret_cast<const u8*>(pixGetData(source));
  u8* const to = reinterpret_cast<u8*>(pixGetData(result.get()));
  constexpr i32 IN_WORD = 3;  // the first of four pixels is the highest byte of its word
  SOURCES sources(width);
  for (i32 row = 0; row < height; ++row) {
    find_sources(middle_x, static_cast<f32>(middle_y - row), sine, cosine, sources);
    u8* const out = to + std::ptrdiff_t{row} * stride;
    for (i32 i = 0; i < width; ++i) {
      const i32 x = middle_x + (sources.x[i] >> 4), y = middle_y + (sources.y[i] >> 4);
      if (static_cast<u32>(x) >= static_cast<u32>(width - 1) || static_cast<u32>(y) >= static_cast<u32>(height - 1)) {
        out[i ^ IN_WORD] = outside;
        continue;
      }
      const i32 right = sources.x[i] & 15, below = sources.y[i] & 15;
      const u8 *const upper = from + std::ptrdiff_t{y} * stride, *const lower = upper + stride;
      const i32 left_at = x ^ IN_WORD, right_at = (x + 1) ^ IN_WORD;
      const i32 top = (PARTS - right) * upper[left_at] + right * upper[right_at];
      const i32 bottom = (PARTS - right) * lower[left_at] + right * lower[right_at];
      out[i ^ IN_WORD] = static_cast<u8>(((PARTS - below) * top + below * bottom + 128) / 256);
    }
  }
  return result;
}

}  // namespace zenk
