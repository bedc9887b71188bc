/*
 * Ages a strip of ink, where 0 is paper and 1 full ink, and cuts it to one byte a pixel.
 * any_damage() or any_grey_damage(), with choose_dots() for dotted print, throw the dice and write
 * their choices into a ScanDamage. scanned() then applies these without dice: greys_of() prints
 * dots, halves and ages the strip, and the cuts to ink or paper follow. Noise is worked out from
 * the seeds in the ScanDamage and the index of the pixel, so the same strip and the same
 * ScanDamage give the same pixels again.
 */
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
  // Shifts bind tighter than ^ here. Folding high bits down and multiplying by an odd number can
  // both be undone, so different inputs give different results.
  x = (x ^ x >> 16) * 0x7feb352d;
  x = (x ^ x >> 15) * 0x846ca68b;
  return x ^ x >> 16;
}

// Bell-shaped numbers with a deviation of 1: sums of four.
ZENK_WIDE void fill_grain(u32 seed, f32* out, i32 count) {
  // Four numbers of 16 bits have a mean sum of 4 * 32767.5 = 131070, and the sum cannot pass
  // 262140, so grain ends at about 3.46 on either side.
  constexpr f32 SCALE = 1.f / 37837.23f;  // 65536 / sqrt(3)
  for (i32 i = 0; i < count; ++i) {
    // A value needs just the seed and its own index, so many can be worked out at once. Seeds that
    // differ by 1 give the same grain moved by one pixel.
    const u32 a = mixed(seed + static_cast<u32>(i)), b = mixed(a + 0x9e3779b9);
    const i32 sum = static_cast<i32>((a & 0xffff) + (a >> 16) + (b & 0xffff) + (b >> 16));
    out[i] = static_cast<f32>(sum - 131070) * SCALE;
  }
}

// Both the longest reach of a Bell and the margin in blur_across(). A smaller margin would let
// blur_row() read outside its buffer. Bells with a deviation from about 2.7 on are cut off here.
constexpr i32 WIDEST_BLUR = 9;

// Rows are blurred into `to`, which lies WIDEST_BLUR pixels inside zeros.
ZENK_WIDE void blur_row(const f32* from, f32* to, i32 count, const f32* weights, i32 reach) {
  // `from` is read up to `reach` pixels beyond both ends. It must not be the row written to, since
  // the later rounds read it again.
  for (i32 x = 0; x < count; ++x) to[x] = weights[0] * from[x];
  for (i32 k = 1; k <= reach; ++k)
    for (i32 x = 0; x < count; ++x) to[x] += weights[k] * (from[x - k] + from[x + k]);
}

ZENK_WIDE void add_rows(const f32* above, const f32* below, f32 weight, f32* to, i32 count) {
  for (i32 x = 0; x < count; ++x) to[x] += weight * (above[x] + below[x]);
}

// A bell's middle and one of its sides.
struct Bell {
  std::array<f32, WIDEST_BLUR + 1> weights{};
  i32 reach;

  // The deviation must be above zero, or the middle weight would be 0 / 0. For 0.7 the reach is
  // 3.1, cut to 3, and the weights come to about 0.57, 0.21, 0.01 and nearly 0.
  explicit Bell(f64 deviation) : reach(std::min(WIDEST_BLUR, static_cast<i32>(3 * deviation + 1))) {
    f64 total = 0;
    for (i32 k = 0; k <= reach; ++k) {
      const f64 weight = steady_exp(-k * k / (2 * deviation * deviation));
      weights[static_cast<size_t>(k)] = static_cast<f32>(weight);
      // Side weights count twice because they serve both sides. After the division an even area of
      // ink keeps its value.
      total += k ? 2 * weight : weight;
    }
    for (f32& weight : weights) weight /= static_cast<f32>(total);
  }
};

void blur_across(GreyStrip& strip, const Bell& bell) {
  std::vector<f32> padded(static_cast<size_t>(strip.width + 2 * WIDEST_BLUR));
  for (i32 y = 0; y < strip.height; ++y) {
    // With the row copied out, it can be written in place. The margins stay zero from row to row,
    // so what lies outside the strip counts as paper.
    std::copy_n(strip.row(y), strip.width, padded.begin() + WIDEST_BLUR);
    blur_row(padded.data() + WIDEST_BLUR, strip.row(y), strip.width, bell.weights.data(), bell.reach);
  }
}

void blur_down(GreyStrip& strip, const Bell& bell) {
  // A full copy, because the rows above are already blurred when a lower one needs them.
  const GreyStrip from = strip;
  const std::vector<f32> paper(static_cast<size_t>(strip.width));
  const auto row = [&](i32 y) { return y >= 0 && y < from.height ? from.row(y) : paper.data(); };
  for (i32 y = 0; y < strip.height; ++y) {
    f32* to = strip.row(y);
    std::fill_n(to, strip.width, 0.f);
    add_rows(row(y), paper.data(), bell.weights[0], to, strip.width);
    for (i32 k = 1; k <= bell.reach; ++k)
      add_rows(row(y - k), row(y + k), bell.weights[static_cast<size_t>(k)], to, strip.width);
  }
}

// A round bell can be split into one pass across and one down. At reach 9 that takes 19 + 19
// weights a pixel instead of 361.
void blur(GreyStrip& strip, f64 deviation) {
  const Bell bell(deviation);
  blur_across(strip, bell);
  blur_down(strip, bell);
}

// --- Steps ---

void wear(GreyStrip& strip, const ScanDamage::Spots& wanted) {
  // Made at half size, so the capped bell reaches twice as far; hence size / 2 below. The added 1
  // covers an odd last row: at height 5, row 4 reads row 2 of 3.
  GreyStrip spots{strip.width / 2 + 1, strip.height / 2 + 1, {}};
  spots.ink.resize(static_cast<size_t>(spots.width) * static_cast<size_t>(spots.height));
  fill_grain(wanted.seed, spots.ink.data(), static_cast<i32>(spots.ink.size()));
  blur(spots, wanted.size / 2);
  // Blurring flattens the noise, more so for large spots, so what is left is measured and scaled
  // to the depth asked for.
  f64 squares = 0;
  for (const f32 spot : spots.ink) squares += spot * spot;
  const f32 scale = static_cast<f32>(wanted.depth / std::sqrt(squares / static_cast<f64>(spots.ink.size())));
  for (i32 y = 0; y < strip.height; ++y) {
    f32* ink = strip.row(y);
    const f32* spot = spots.row(y / 2);
    // Spots below zero leave the ink alone. At depth 0.25, a spot of twice the usual strength
    // leaves 1 - 0.5 = 0.5 of the ink.
    for (i32 x = 0; x < strip.width; ++x) ink[x] *= std::max(0.f, 1 - scale * std::max(0.f, spot[x / 2]));
  }
}

// Strongest where ink and paper meet.
ZENK_WIDE void add_grain(const f32* grain, f32 amount, f32* ink, i32 count) {
  for (i32 i = 0; i < count; ++i) {
    // The product peaks at 0.25 for half ink, where the factor below is 0.25 + 3 * 0.25 = 1; on
    // bare paper it is 0.25. The sum is not clamped, so ink may leave the range 0 to 1.
    const f32 edge = std::min(0.25f, std::max(0.f, ink[i] * (1 - ink[i])));
    ink[i] += amount * grain[i] * (0.25f + 1.5f * 2 * edge);
  }
}

void roughen(GreyStrip& strip, const ScanDamage::Grain& wanted) {
  GreyStrip grain{strip.width, strip.height, std::vector<f32>(strip.ink.size())};
  fill_grain(wanted.seed, grain.ink.data(), static_cast<i32>(grain.ink.size()));
  if (wanted.smooth) blur(grain, 0.7);
  // The blur at 0.7 leaves about 0.41 of the grain's deviation, and 2.4 brings it back, so that an
  // amount means the same for both kinds.
  add_grain(grain.ink.data(), static_cast<f32>(wanted.smooth ? 2.4 * wanted.amount : wanted.amount), strip.ink.data(),
            static_cast<i32>(strip.ink.size()));
}

// Too much ink on the ribbon or the plate: strokes grow, and the eyes of e and a close.
void swell(GreyStrip& strip, f64 reach, f64 amount) {
  blur(strip, reach);
  // With an amount of 1.6 the level 0.5 moves out to where the blurred ink was 0.31, and the
  // stroke is wider.
  for (f32& ink : strip.ink) ink = std::min(1.f, ink * static_cast<f32>(amount));
}

// Dirt in the eyes of worn type prints, too, and its outline stays as it was.
void clog(GreyStrip& strip, f64 reach, f64 amount) {
  constexpr f32 EDGE = 0.47f, STEEPNESS = 5;  // at a straight edge half of the ink nearby is missing
  // Blurred apart from the strip, which is still needed sharp. Nearby ink up to 0.47 adds nothing,
  // 0.57 gives half of the amount, and 0.67 or more the whole.
  GreyStrip near = strip;
  blur(near, reach);
  for (size_t i = 0; i < strip.ink.size(); ++i)
    strip.ink[i] =
        std::max(strip.ink[i], static_cast<f32>(amount) * std::clamp(STEEPNESS * (near.ink[i] - EDGE), 0.f, 1.f));
}

// Round dots in even rows and columns, of what was ink in the middle of their places.
void print_dots(GreyStrip& strip, f64 dot, f64 size) {
  constexpr f32 INKED = 0.45f;
  const i32 columns = static_cast<i32>(strip.width / dot) + 1, rows = static_cast<i32>(strip.height / dot) + 1;
  GreyStrip dots{columns, rows, std::vector<f32>(static_cast<size_t>(columns) * static_cast<size_t>(rows))};
  std::vector<f32> counts(dots.ink.size());
  // A pixel belongs to the place where its middle falls. At a dot of 2.5 pixels the places are 2
  // and 3 pixels wide by turns, which is why their pixels are counted.
  const auto place = [dot](i32 pixel) { return static_cast<i32>((pixel + 0.5) / dot); };
  for (i32 y = 0; y < strip.height; ++y)
    for (i32 x = 0; x < strip.width; ++x) {
      dots.row(place(y))[place(x)] += strip.row(y)[x];
      ++counts[static_cast<size_t>(place(y)) * static_cast<size_t>(columns) + static_cast<size_t>(place(x))];
    }
  for (size_t i = 0; i < counts.size(); ++i) dots.ink[i] = dots.ink[i] > INKED * counts[i];
  const f64 radius = dot * size / 2;
  for (i32 y = 0; y < strip.height; ++y)
    for (i32 x = 0; x < strip.width; ++x) {
      const f64 down = y + 0.5 - (place(y) + 0.5) * dot, across = x + 0.5 - (place(x) + 0.5) * dot;
      // The rim fades over one pixel. At dot 4 and size 1 a pixel 1.58 from the middle gets 2 +
      // 0.5 - 1.58 = 0.92.
      const f64 inside = radius + 0.5 - std::sqrt(down * down + across * across);
      strip.row(y)[x] = dots.row(place(y))[place(x)] * static_cast<f32>(std::clamp(inside, 0., 1.));
    }
}

GreyStrip halved(const GreyStrip& strip) {
  // An odd last row or column is left out: 101 pixels become 50, and doubled() makes 100 of them.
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
  // The four add up to 1, so even areas keep their value. The negative ones can overshoot: near a
  // step from 1 to 0 a pixel may reach 132 / 128.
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
  // The share must stay below 1 for the product to fit into 32 bits. At 0.001 the limit is
  // 4294967, and about one number in a thousand lies below it.
  const u32 limit = static_cast<u32>(share * 4294967296.0);
  for (size_t i = 0; i < ink.size(); ++i) ink[i] ^= mixed(seed + static_cast<u32>(i)) < limit;
}

std::vector<u8> above(const GreyStrip& strip, f64 threshold) {
  std::vector<u8> ink(strip.ink.size());
  for (size_t i = 0; i < ink.size(); ++i) ink[i] = strip.ink[i] > static_cast<f32>(threshold);
  return ink;
}

// As the engine's binariser does it: ink begins at a share of the darkest ink in the cells nearby. So a pale letter
// is whole, and a hairline beside a bold stroke is lost.
std::vector<u8> above_share(const GreyStrip& strip, f64 share, i32 cell) {
  constexpr f32 LEAST = 0.18f;  // what is paler is paper
  const i32 columns = (strip.width + cell - 1) / cell, rows = (strip.height + cell - 1) / cell;
  GreyStrip darkest{columns, rows, std::vector<f32>(static_cast<size_t>(columns) * static_cast<size_t>(rows))};
  for (i32 y = 0; y < strip.height; ++y)
    for (i32 x = 0; x < strip.width; ++x) {
      f32& most = darkest.row(y / cell)[x / cell];
      most = std::max(most, strip.row(y)[x]);
    }
  std::vector<u8> ink(strip.ink.size());
  for (i32 row = 0; row < rows; ++row)
    for (i32 column = 0; column < columns; ++column) {
      f32 most = 0, sum = 0, count = 0;
      for (i32 y = std::max(0, row - 1); y < std::min(rows, row + 2); ++y)
        for (i32 x = std::max(0, column - 1); x < std::min(columns, column + 2); ++x)
          most = std::max(most, darkest.row(y)[x]), sum += darkest.row(y)[x], ++count;
      // With a share of 0.54, a darkest cell of 1 and a mean of 0.6, the limit is 0.54 * 0.8 =
      // 0.43. On empty paper LEAST holds.
      const f32 limit = std::max(LEAST, static_cast<f32>(share) * (most + sum / count) / 2);
      for (i32 y = row * cell; y < std::min(strip.height, (row + 1) * cell); ++y)
        for (i32 x = column * cell; x < std::min(strip.width, (column + 1) * cell); ++x)
          ink[static_cast<size_t>(y) * static_cast<size_t>(strip.width) + static_cast<size_t>(x)] =
              strip.row(y)[x] > limit;
    }
  return ink;
}

GreyStrip grey_again(const GreyStrip& form, const std::vector<u8>& ink) {
  return {form.width, form.height, std::vector<f32>(ink.begin(), ink.end())};
}

// --- Choosing ---

ScanDamage::Spots any_spots(Dice& dice, f64 least_depth, f64 most_depth, f64 least_size, f64 most_size) {
  ScanDamage::Spots spots;
  spots.seed = dice.next();
  spots.size = dice.between(least_size, most_size);
  spots.depth = dice.between(least_depth, most_depth);
  return spots;
}

ScanDamage::Grain any_grain(Dice& dice, f64 amount, f64 smooth) {
  constexpr f64 LEAST = 0.01;  // nobody would see less
  ScanDamage::Grain grain;
  if (amount <= LEAST) return grain;
  grain.amount = amount;
  grain.seed = dice.next();
  grain.smooth = dice.chance(smooth);
  return grain;
}

void choose_flips(Dice& dice, ScanDamage& damage) {
  damage.flip_seed = dice.next();
  // The factor is the natural logarithm of 10, so the share runs from about 0.0002 to 0.005,
  // spread evenly over the powers of ten.
  damage.flipped = steady_exp(2.302585093 * dice.between(-3.7, -2.3));
}

}  // namespace

ScanDamage any_damage(f64 em, bool coarse, Dice& dice, f64 worn) {
  constexpr f64 SMALL_PRINT = 22;  // pixels to the em; a blur of a whole pixel would leave nothing of it
  ScanDamage damage;
  damage.coarse = coarse;
  // age_ink() works on the halved strip, so lengths taken from em shrink with it.
  if (coarse) em /= 2;
  if (dice.chance(worn)) {
    damage.flow = dice.between(1.3, 1.9);
    damage.spread = em * dice.between(0.015, 0.035);
  }
  if (dice.chance(0.35)) damage.uneven = any_spots(dice, 0.05, 0.28, 2, 6);
  if (dice.chance(worn)) damage.worn = any_spots(dice, 0.25, 0.5, em * 0.08, em * 0.2);
  damage.blur = dice.between(0.25, 0.95) * (em > SMALL_PRINT ? 1 : 0.7);
  damage.grain = any_grain(dice, std::abs(dice.normal(0, 0.07)), 0.5);
  damage.threshold = std::clamp(dice.normal(0.46, 0.11), 0.2, 0.72);
  damage.enlarged_as_bits = coarse && dice.chance(0.5);
  if (dice.chance(0.12)) {
    damage.copy_blur = dice.between(0.5, 0.9);
    damage.copy_threshold = std::clamp(dice.normal(0.45, 0.08), 0.28, 0.62);
  }
  if (dice.chance(0.25)) choose_flips(dice, damage);
  return damage;
}

ScanDamage any_grey_damage(f64 em, bool coarse, Dice& dice, bool clogged) {
  constexpr f64 LEAST_BLUR = 0.3;
  ScanDamage damage;
  damage.coarse = coarse, damage.grey = true;
  // Taken before em is halved, because above_share() runs after doubled() has enlarged the strip
  // again.
  damage.cell = std::max(4, static_cast<i32>(em * dice.between(0.06, 0.14)));
  if (coarse) em /= 2;
  if (dice.chance(0.2)) damage.spread = em * dice.between(0.01, 0.04), damage.flow = dice.between(1.2, 2);
  if (dice.chance(0.35)) damage.uneven = any_spots(dice, 0.05, 0.28, 2, 6);
  if (dice.chance(0.2)) damage.worn = any_spots(dice, 0.2, 0.6, std::max(1.5, em * 0.05), em * 0.2);
  if (dice.chance(0.2)) {
    damage.fur = std::max(LEAST_BLUR, em * dice.between(0.01, 0.04));
    damage.fibres = any_grain(dice, dice.between(0.1, 0.3), 0.7);
  }
  if (clogged && dice.chance(0.2))
    damage.clog_reach = em * dice.between(0.04, 0.09), damage.clog = dice.between(0.3, 1);
  damage.blur = std::max(LEAST_BLUR, em * dice.between(0.01, 0.06));
  if (clogged && dice.chance(0.25)) {
    damage.smear = std::max(LEAST_BLUR, em * dice.between(0.01, 0.05));
    damage.smeared_down = dice.chance(0.65);
  }
  damage.grain = any_grain(dice, std::abs(dice.normal(0, 0.06)), 0.6);
  damage.threshold = std::clamp(dice.normal(0.54, 0.08), 0.3, 0.75);
  if (dice.chance(0.15)) choose_flips(dice, damage);
  return damage;
}

void choose_dots(f64 em, Dice& dice, ScanDamage& damage) {
  // In pixels of the full strip, since dots are printed before it is halved.
  const f64 dot = em / dice.between(11, 30);
  damage.dot_size = dice.between(1, 1.6);
  if (dot > 1) damage.dot = dot;  // finer ones are never seen
}

void age_ink(GreyStrip& strip, const ScanDamage& damage) {
  if (damage.spread > 0) swell(strip, damage.spread, damage.flow);
  if (damage.clog > 0) clog(strip, damage.clog_reach, damage.clog);
  if (damage.uneven.depth > 0) wear(strip, damage.uneven);
  if (damage.worn.depth > 0) wear(strip, damage.worn);
  if (damage.fur > 0) {
    blur(strip, damage.fur);
    roughen(strip, damage.fibres);
    // Fibres may push ink past 0 or 1, and the next blur would spread the excess.
    for (f32& ink : strip.ink) ink = std::clamp(ink, 0.f, 1.f);
  }
  blur(strip, damage.blur);
  if (damage.smear > 0)
    damage.smeared_down ? blur_down(strip, Bell(damage.smear)) : blur_across(strip, Bell(damage.smear));
  // Grain comes after the blurs, which would flatten it.
  if (damage.grain.amount > 0) roughen(strip, damage.grain);
}

GreyStrip greys_of(GreyStrip strip, const ScanDamage& damage) {
  if (damage.dot > 0) print_dots(strip, damage.dot, damage.dot_size);
  if (damage.coarse) strip = halved(strip);
  age_ink(strip, damage);
  return strip;
}

std::vector<u8> scanned(GreyStrip strip, const ScanDamage& damage) {
  strip = greys_of(std::move(strip), damage);
  f64 threshold = damage.threshold;
  if (damage.coarse) {
    // The first cut uses the chosen threshold and leaves 0.5 for the second, since the enlarged
    // strip was made from plain zeros and ones.
    if (damage.enlarged_as_bits) strip = grey_again(strip, above(strip, std::exchange(threshold, 0.5)));
    strip = doubled(strip);
  }
  std::vector<u8> ink = damage.grey ? above_share(strip, threshold, damage.cell) : above(strip, threshold);
  if (damage.copy_blur > 0) {
    strip = grey_again(strip, ink);
    blur(strip, damage.copy_blur);
    ink = above(strip, damage.copy_threshold);
  }
  // Flipped last, so that no blur or cut wipes out the single pixels.
  if (damage.flipped > 0) flip_pixels(ink, damage.flipped, damage.flip_seed);
  return ink;
}

std::vector<u8> printed(const GreyStrip& strip) { return above(strip, 0.5); }

}  // namespace zenk::drawn
