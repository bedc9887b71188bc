#include "host/scan/grey_turn.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "host/base/wide_code.h"

namespace zenk {
namespace {

constexpr i32 PART_BITS = 4, PARTS = 1 << PART_BITS;  // of a pixel

// Where the pixels of a row come from.
struct SOURCES {
  std::vector<i32> x, y;    // in sixteenths, from the middle
  std::vector<i32> places;  // bytes from the pixel itself, in rows of `stride`
  i32 stride;
  SOURCES(i32 width, i32 bytes_a_row)
      : x(static_cast<std::size_t>(width)), y(x.size()), places(x.size()), stride(bytes_a_row) {}
};

ZENK_WIDE void find_sources(i32 middle, f32 down, f32 sine, f32 cosine, SOURCES& sources) {
  const i32 width = static_cast<i32>(sources.x.size());
  i32 *x = sources.x.data(), *y = sources.y.data(), *places = sources.places.data();
  const f32 down_cosine = down * cosine, down_sine = down * sine;
  for (i32 i = 0; i < width; ++i) {
    const f32 across = static_cast<f32>(middle - i);
    x[i] = static_cast<i32>(-across * cosine - down_sine);
    y[i] = static_cast<i32>(-down_cosine + across * sine);
  }
  for (i32 i = 0; i < width; ++i) places[i] = (y[i] >> PART_BITS) * sources.stride + (x[i] >> PART_BITS) - i;
}

// Moves them to where the lines of text lie in a row of the bent image. `first` is the column of the source's first
// one.
ZENK_WIDE void add_bend(const TEXT_BEND& bend, i32 first, i32 row, SOURCES& sources) {
  const i32 width = static_cast<i32>(sources.x.size()), last = static_cast<i32>(bend.sinks.size()) - 1;
  i32 *y = sources.y.data(), *places = sources.places.data();
  const i32* const x = sources.x.data();
  const f32 *const sinks = bend.sinks.data(), *const growth = bend.growth.data();
  const f32 rows = bend.rows_from_middle(row);
  for (i32 i = 0; i < width; ++i) {
    const i32 column = std::clamp((x[i] >> PART_BITS) - first, 0, last);
    y[i] += static_cast<i32>(PARTS * (sinks[column] + growth[column] * rows));
  }
  for (i32 i = 0; i < width; ++i) places[i] = (y[i] >> PART_BITS) * sources.stride + (x[i] >> PART_BITS) - i;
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

// Where the pixels end that come from the same place as the first one.
ZENK_WIDE i32 stretch_end(const i32* places, i32 from, i32 width) {
  constexpr i32 AT_ONCE = 16;
  i32 end = from;
  for (; end + AT_ONCE <= width; end += AT_ONCE) {
    i32 others = 0;
    for (i32 i = end; i < end + AT_ONCE; ++i) others |= places[i] ^ places[from];
    if (others) break;
  }
  while (end < width && places[end] == places[from]) ++end;
  return end;
}

bool add_margin(const CImage& image, tagSIZE margin, u8 grey, CImage& out) {
  if (!out.Create(image.width + 2 * margin.cx, image.height + 2 * margin.cy, image.x_res, image.y_res, 8)) return false;
  for (i32 y = 0; y < out.height; ++y) {
    u8* const row = out.row(y);
    std::fill_n(row, out.width, grey);
    const i32 from = y - margin.cy;
    if (from >= 0 && from < image.height) std::copy_n(image.row(from), image.width, row + margin.cx);
  }
  return true;
}

}  // namespace

bool turn_grey(CImage image, tagSIZE margin, f32 radians, const TEXT_BEND& bend, u8 outside, CImage& out) {
  CImage source, result;
  if (!add_margin(image, margin, outside, source)) return false;
  image = {};
  const i32 width = source.width, height = source.height;
  if (!result.Create(width, height, source.x_res, source.y_res, 8)) return false;
  const f32 sine = static_cast<f32>(PARTS * std::sin(radians)), cosine = static_cast<f32>(PARTS * std::cos(radians));
  const i32 middle_x = width / 2, middle_y = height / 2;
  SOURCES sources(width, source.stride);
  const i32 *const x = sources.x.data(), *const y = sources.y.data();
  for (i32 row = 0; row < height; ++row) {
    u8* const to = result.row(row);
    find_sources(middle_x, static_cast<f32>(middle_y - row), sine, cosine, sources);
    if (!bend.empty()) add_bend(bend, margin.cx - middle_x, row - margin.cy, sources);
    std::fill_n(to, width, outside);
    // Angles are small: stretches are long.
    for (i32 i = 0, end = 0; i < width; i = end) {
      end = stretch_end(sources.places.data(), i, width);
      // Where the row's first pixel would come from.
      const i32 first_x = middle_x + (x[i] >> PART_BITS) - i, source_y = middle_y + (y[i] >> PART_BITS);
      const i32 first = std::max(i, -first_x), last = std::min(end, width - 1 - first_x);
      if (source_y < 0 || source_y >= height - 1 || first >= last) continue;
      const u8* const upper = source.row(source_y) + first_x + first;
      mix_stretch(upper, upper + source.stride, x + first, y + first, last - first, to + first);
    }
  }
  out = std::move(result);
  return true;
}

}  // namespace zenk
