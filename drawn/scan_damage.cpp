#include "drawn/scan_damage.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "host/base/steady_math.h"
#include "host/base/wide_code.h"

namespace zenk::drawn {
namespace {

// --- Noise and blur ---

constexpr u32 mixed(u32 x) {
  x = (x ^ x >> 16) * 0x7feb352d;
  x = (x ^ x >> 15) * 0x846ca68b;
  return x ^ x >> 16;
}

// Bell-shaped numbers with a deviation of 1: sums of four.
ZENK_WIDE void fill_grain(u32 seed, f32* out, i32 count) {
  constexpr f32 SCALE = 1.f / 37837.23f;  // 65536 / sqrt(3)
  for (i32 i = 0; i < count; ++i) {
    const u32 a = mixed(seed + static_cast<u32>(i)), b = mixed(a + 0x9e3779b9);
    const i32 sum = static_cast<i32>((a & 0xffff) + (a >> 16) + (b & 0xffff) + (b >> 16));
    out[i] = static_cast<f32>(sum - 131070) * SCALE;
  }
}

constexpr i32 WIDEST_BLUR = 9;

// Rows are blurred into `to`, which lies WIDEST_BLUR pixels inside zeros.
ZENK_WIDE void blur_row(const f32* from, f32* to, i32 count, const f32* weights, i32 reach) {
  for (i32 x = 0; x < count; ++x) to[x] = weights[0] * from[x];
  for (i32 k = 1; k <= reach; ++k)
    for (i32 x = 0; x < count; ++x) to[x] += weights[k] * (from[x - k] + from[x + k]);
}

ZENK_WIDE void add_rows(const f32* above, const f32* below, f32 weight, f32* to, i32 count) {
  for (i32 x = 0; x < count; ++x) to[x] += weight * (above[x] + below[x]);
}

void blur(GreyStrip& strip, f64 deviation) {
  std::array<f32, WIDEST_BLUR + 1> weights{};
  const i32 reach = std::min(WIDEST_BLUR, static_cast<i32>(3 * deviation + 1));
  f64 total = 0;
  for (i32 k = 0; k <= reach; ++k) {
    const f64 weight = steady_exp(-k * k / (2 * deviation * deviation));
    weights[static_cast<size_t>(k)] = static_cast<f32>(weight);
    total += k ? 2 * weight : weight;
  }
  for (f32& weight : weights) weight /= static_cast<f32>(total);

  const i32 width = strip.width, height = strip.height;
  std::vector<f32> padded(static_cast<size_t>(width + 2 * WIDEST_BLUR));
  GreyStrip across{width, height, std::vector<f32>(strip.ink.size())};
  for (i32 y = 0; y < height; ++y) {
    std::copy_n(strip.row(y), width, padded.begin() + WIDEST_BLUR);
    blur_row(padded.data() + WIDEST_BLUR, across.row(y), width, weights.data(), reach);
  }
  const std::vector<f32> paper(static_cast<size_t>(width));
  const auto row = [&](i32 y) { return y >= 0 && y < height ? across.row(y) : paper.data(); };
  for (i32 y = 0; y < height; ++y) {
    f32* to = strip.row(y);
    std::fill_n(to, width, 0.f);
    add_rows(across.row(y), paper.data(), weights[0], to, width);
    for (i32 k = 1; k <= reach; ++k) add_rows(row(y - k), row(y + k), weights[static_cast<size_t>(k)], to, width);
  }
}

// --- Steps ---

// Spots of a few pixels with less ink.
void wear(GreyStrip& strip, f64 depth, f64 spot_size, u32 seed) {
  GreyStrip spots{strip.width / 2 + 1, strip.height / 2 + 1, {}};
  spots.ink.resize(static_cast<size_t>(spots.width) * static_cast<size_t>(spots.height));
  fill_grain(seed, spots.ink.data(), static_cast<i32>(spots.ink.size()));
  blur(spots, spot_size / 2);
  f64 squares = 0;
  for (const f32 spot : spots.ink) squares += spot * spot;
  const f32 scale = static_cast<f32>(depth / std::sqrt(squares / static_cast<f64>(spots.ink.size())));
  for (i32 y = 0; y < strip.height; ++y) {
    f32* ink = strip.row(y);
    const f32* spot = spots.row(y / 2);
    for (i32 x = 0; x < strip.width; ++x) ink[x] *= std::max(0.f, 1 - scale * std::max(0.f, spot[x / 2]));
  }
}

// Strongest where ink and paper meet.
ZENK_WIDE void add_grain(const f32* grain, f32 amount, f32* ink, i32 count) {
  for (i32 i = 0; i < count; ++i) {
    const f32 edge = std::min(0.25f, std::max(0.f, ink[i] * (1 - ink[i])));
    ink[i] += amount * grain[i] * (0.25f + 1.5f * 2 * edge);
  }
}

void roughen(GreyStrip& strip, f64 amount, bool smooth, u32 seed) {
  GreyStrip grain{strip.width, strip.height, std::vector<f32>(strip.ink.size())};
  fill_grain(seed, grain.ink.data(), static_cast<i32>(grain.ink.size()));
  if (smooth) blur(grain, 0.7);
  add_grain(grain.ink.data(), static_cast<f32>(smooth ? 2.4 * amount : amount), strip.ink.data(),
            static_cast<i32>(strip.ink.size()));
}

// Too much ink on the ribbon or the plate: strokes grow, and the eyes of e and a close.
void swell(GreyStrip& strip, f64 reach, f64 amount) {
  blur(strip, reach);
  for (f32& ink : strip.ink) ink = std::min(1.f, ink * static_cast<f32>(amount));
}

GreyStrip halved(const GreyStrip& strip) {
  GreyStrip half{strip.width / 2, strip.height / 2, {}};
  half.ink.reserve(strip.ink.size() / 4);
  for (i32 y = 0; y < half.height; ++y) {
    const f32 *a = strip.row(2 * y), *b = strip.row(2 * y + 1);
    for (i32 x = 0; x < half.width; ++x) half.ink.push_back((a[2 * x] + a[2 * x + 1] + b[2 * x] + b[2 * x + 1]) / 4);
  }
  return half;
}

// Twice as large; new pixels lie at the middles of the old ones' quarters, on a curve through the nearest four.
GreyStrip doubled(const GreyStrip& strip) {
  constexpr f32 NEAR = 113.f / 128, NEXT = 33.f / 128, OTHER = -14.f / 128, FAR = -4.f / 128;
  const auto between = [](f32 same, f32 next, f32 other, f32 far) {
    return NEAR * same + NEXT * next + OTHER * other + FAR * far;
  };
  GreyStrip wide{2 * strip.width, strip.height, std::vector<f32>(2 * strip.ink.size())};
  for (i32 y = 0; y < strip.height; ++y) {
    const f32* from = strip.row(y);
    const auto at = [&](i32 x) { return from[std::clamp(x, 0, strip.width - 1)]; };
    f32* to = wide.row(y);
    for (i32 x = 0; x < strip.width; ++x) {
      to[2 * x] = between(at(x), at(x - 1), at(x + 1), at(x - 2));
      to[2 * x + 1] = between(at(x), at(x + 1), at(x - 1), at(x + 2));
    }
  }
  GreyStrip result{wide.width, 2 * strip.height, std::vector<f32>(2 * wide.ink.size())};
  const auto row = [&](i32 y) { return wide.row(std::clamp(y, 0, strip.height - 1)); };
  for (i32 y = 0; y < strip.height; ++y)
    for (const i32 side : {-1, 1}) {
      const f32 *same = row(y), *next = row(y + side), *other = row(y - side), *far = row(y + 2 * side);
      f32* to = result.row(2 * y + (side > 0));
      for (i32 x = 0; x < wide.width; ++x) to[x] = between(same[x], next[x], other[x], far[x]);
    }
  return result;
}

void flip_pixels(std::vector<u8>& ink, f64 share, u32 seed) {
  const u32 limit = static_cast<u32>(share * 4294967296.0);
  for (size_t i = 0; i < ink.size(); ++i) ink[i] ^= mixed(seed + static_cast<u32>(i)) < limit;
}

std::vector<u8> above(const GreyStrip& strip, f64 threshold) {
  std::vector<u8> ink(strip.ink.size());
  for (size_t i = 0; i < ink.size(); ++i) ink[i] = strip.ink[i] > static_cast<f32>(threshold);
  return ink;
}

GreyStrip grey_again(const GreyStrip& form, const std::vector<u8>& ink) {
  return {form.width, form.height, std::vector<f32>(ink.begin(), ink.end())};
}

}  // namespace

std::vector<u8> scanned(GreyStrip strip, f64 em, bool coarse, Dice& dice, f64 worn) {
  constexpr f64 SMALL_PRINT = 22;  // pixels to the em; a blur of a whole pixel would leave nothing of it
  if (coarse) strip = halved(strip), em /= 2;
  if (dice.chance(worn)) swell(strip, em * dice.between(0.015, 0.035), dice.between(1.3, 1.9));
  if (dice.chance(0.35)) wear(strip, dice.between(0.05, 0.28), dice.between(2, 6), dice.next());
  if (dice.chance(worn)) wear(strip, dice.between(0.25, 0.5), em * dice.between(0.08, 0.2), dice.next());  // worn type
  blur(strip, dice.between(0.25, 0.95) * (em > SMALL_PRINT ? 1 : 0.7));
  const f64 grain = std::abs(dice.normal(0, 0.07));
  if (grain > 0.01) roughen(strip, grain, dice.chance(0.5), dice.next());
  f64 threshold = std::clamp(dice.normal(0.46, 0.11), 0.2, 0.72);
  if (coarse) {
    const bool black_and_white = dice.chance(0.5);
    if (black_and_white) strip = grey_again(strip, above(strip, std::exchange(threshold, 0.5)));
    strip = doubled(strip);
  }
  std::vector<u8> ink = above(strip, threshold);
  if (dice.chance(0.12)) {  // a copy of a copy
    strip = grey_again(strip, ink);
    blur(strip, dice.between(0.5, 0.9));
    ink = above(strip, std::clamp(dice.normal(0.45, 0.08), 0.28, 0.62));
  }
  if (dice.chance(0.25)) flip_pixels(ink, steady_exp(2.302585093 * dice.between(-3.7, -2.3)), dice.next());
  return ink;
}

std::vector<u8> printed(const GreyStrip& strip) { return above(strip, 0.5); }

}  // namespace zenk::drawn
