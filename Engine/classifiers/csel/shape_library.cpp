#include "Engine/classifiers/csel/shape_library.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "host/base/wide_code.h"

namespace zenk {
namespace {

// A feature adds 25 squared spreads at most, so that one odd cell does not rule a shape out.
constexpr i32 MOST = 25 * SHAPE_LIBRARY::UNIT, AT_MOST = 1280;  // AT_MOST^2 / 2^12 = MOST

// (off * weight)^2 / 2^12, at most MOST. Written in 16 bits, which the compiler turns into vectors of eight.
inline i16 part_of_distance(i16 value, i16 used, i16 mean, i16 weight) {
  i16 off = static_cast<i16>((value - mean) * (weight & used));
  off = off < AT_MOST ? off : AT_MOST;
  off = off > -AT_MOST ? off : -AT_MOST;
  off = static_cast<i16>(off * 4);
  return static_cast<i16>((off * off) >> 16);
}
static_assert(AT_MOST * AT_MOST >> 12 == MOST);

constexpr i16 FAR = 32767;  // farther than any cluster

// What the votes of pair tests cost: 160 * ln(1 + e^-z) for z from -8 to 8 in sixteenths. A tenth of a distance weighs
// as much as a natural logarithm.
constexpr i32 Z_UNIT = 16, Z_MOST = 8 * Z_UNIT, VOTE = 10 * SHAPE_LIBRARY::UNIT;

i32 cost_of_vote(i32 z) {
  static const auto costs = [] {
    std::array<i16, 2 * Z_MOST + 1> table;
    for (i32 i = -Z_MOST; i <= Z_MOST; ++i)
      table[i + Z_MOST] = static_cast<i16>(std::lround(VOTE * std::log1p(std::exp(-f64{1} * i / Z_UNIT))));
    return table;
  }();
  if (z > Z_MOST) return 0;
  if (z < -Z_MOST) return -z * (VOTE / Z_UNIT);
  return costs[z + Z_MOST];
}

i32 test_value(const SHAPE_PAIR_TEST& test, const GLYPH_FEATURES& glyph) {
  constexpr i32 MUCH = 1 << 20;
  i64 sum = i64{test.bias} + test.weights.back() * 50 * glyph.holes;
  for (std::size_t i = 0; i < glyph.values.size(); ++i) sum += test.weights[i] * glyph.values[i];
  return static_cast<i32>(std::clamp<i64>(sum * Z_UNIT >> test.shift, -MUCH, MUCH));
}

}  // namespace

SHAPE_LIBRARY::SHAPE_LIBRARY(SHAPE_TABLES tables) : tables_(std::move(tables)) {
  const std::vector<SHAPE_CLUSTER>& clusters = tables_.clusters;
  // A feature tells much when the means of clusters lie many spreads apart.
  std::array<i64, GLYPH_FEATURES::VALUES> tells{};
  for (std::size_t i = 0; i < tells.size(); ++i) {
    i64 sum = 0;
    for (const SHAPE_CLUSTER& cluster : clusters) sum += cluster.mean[i];
    const i64 middle = clusters.empty() ? 0 : sum / static_cast<i64>(clusters.size());
    for (const SHAPE_CLUSTER& cluster : clusters) {
      const i64 off = std::min<i64>(std::abs(cluster.mean[i] - middle) * cluster.weight[i], AT_MOST);
      tells[i] += off * off;
    }
  }
  std::iota(order_.begin(), order_.end(), u8{0});
  std::ranges::stable_sort(order_, [&](u8 a, u8 b) { return tells[a] > tells[b]; });

  tiles_.resize((clusters.size() + TILE - 1) / TILE);
  for (std::size_t k = 0; k < clusters.size(); ++k) {
    CLUSTERS& tile = tiles_[k / TILE];
    for (std::size_t i = 0; i < order_.size(); ++i) {
      tile.mean[i][k % TILE] = clusters[k].mean[order_[i]];
      tile.weight[i][k % TILE] = clusters[k].weight[order_[i]];
    }
    for (std::size_t holes = 0; holes < tile.base.size(); ++holes)
      tile.base[holes][k % TILE] = static_cast<i16>(clusters[k].constant + 4 * clusters[k].holes[holes]);
  }
}

SHAPE_LIBRARY::INPUT SHAPE_LIBRARY::in_order(const GLYPH_FEATURES& glyph) const {
  INPUT input;
  for (std::size_t i = 0; i < order_.size(); ++i) {
    input.values[i] = glyph.values[order_[i]];
    input.used[i] = glyph.has_lines || order_[i] < GLYPH_FEATURES::TOP ? -1 : 0;
  }
  input.holes = glyph.holes;
  return input;
}

void SHAPE_LIBRARY::leave_out_others(const SHAPE_CLASS_MASK& mask, LOOKS& looks) const {
  i16* const left_out = looks.left_out.front().data();
  std::size_t cluster = 0;
  for (std::size_t c = 0; c < tables_.classes.size(); ++c) {
    const std::size_t end = cluster + tables_.classes[c].count;
    std::fill(left_out + cluster, left_out + end, mask[c] ? i16{0} : FAR);
    cluster = end;
  }
  std::fill(left_out + cluster, left_out + tiles_.size() * TILE, FAR);
}

ZENK_WIDE void SHAPE_LIBRARY::first_look(const INPUT& input, std::span<const CLUSTERS> tiles, LOOKS& looks) {
  for (std::size_t t = 0; t < tiles.size(); ++t) {
    const LANES left_out = looks.left_out[t];
    i16 nothing = FAR;
    for (const i16 out : left_out) nothing = out < nothing ? out : nothing;
    looks.least[t] = nothing;
    if (nothing) continue;
    const CLUSTERS& tile = tiles[t];
    LANES sums = tile.base[input.holes];
    for (std::size_t i = 0; i < FIRST; ++i)
      for (std::size_t k = 0; k < TILE; ++k)
        sums[k] = static_cast<i16>(
            sums[k] + part_of_distance(input.values[i], input.used[i], tile.mean[i][k], tile.weight[i][k]));
    looks.distances[t] = sums;
    i16 least = FAR;
    for (std::size_t k = 0; k < TILE; ++k) {
      const i16 distance = sums[k] > left_out[k] ? sums[k] : left_out[k];
      least = distance < least ? distance : least;
    }
    looks.least[t] = least;
  }
}

// Adds what the first look left out, for all tiles that may hold a cluster nearer than the limit. That shrinks when a
// nearer one is found.
ZENK_WIDE i32 SHAPE_LIBRARY::second_look(const INPUT& input, std::span<const CLUSTERS> tiles, std::size_t from,
                                         std::size_t to, i32 limit, LOOKS& looks) {
  for (std::size_t t = from; t < to; ++t) {
    if (looks.least[t] >= limit) continue;
    const CLUSTERS& tile = tiles[t];
    const LANES left_out = looks.left_out[t];
    LANES sums = looks.distances[t];
    i16 least = 0;
    for (std::size_t i = FIRST; i < GLYPH_FEATURES::VALUES && least < limit;) {
      for (const std::size_t end = i + STEP; i < end; ++i)
        for (std::size_t k = 0; k < TILE; ++k)
          sums[k] = static_cast<i16>(
              sums[k] + part_of_distance(input.values[i], input.used[i], tile.mean[i][k], tile.weight[i][k]));
      least = FAR;
      for (std::size_t k = 0; k < TILE; ++k) {
        const i16 distance = sums[k] > left_out[k] ? sums[k] : left_out[k];
        least = distance < least ? distance : least;
      }
    }
    looks.distances[t] = sums, looks.least[t] = least;
    limit = std::min(limit, least + WINDOW + 1);
  }
  return limit;
}

std::size_t SHAPE_LIBRARY::nearest(const GLYPH_FEATURES& glyph, const SHAPE_CLASS_MASK& mask,
                                   std::span<SHAPE_MATCH> matches) const {
  constexpr i32 UNKNOWN = GLYPH_FEATURES::VALUES - GLYPH_FEATURES::TOP;  // each adds a squared spread
  if (tiles_.empty()) return 0;
  const INPUT input = in_order(glyph);
  LOOKS looks;
  leave_out_others(mask, looks);
  first_look(input, tiles_, looks);

  // The tile that looks nearest sets the limit for all others.
  const auto leasts = std::span(looks.least).first(tiles_.size());
  const std::size_t likely = static_cast<std::size_t>(std::ranges::min_element(leasts) - leasts.begin());
  if (leasts[likely] == FAR) return 0;
  i32 limit = second_look(input, tiles_, likely, likely + 1, FAR, looks);
  limit = second_look(input, tiles_, 0, likely, limit, looks);
  limit = second_look(input, tiles_, likely + 1, tiles_.size(), limit, looks);

  std::array<SHAPE_MATCH, MOST_SHAPE_CLASSES> found;
  std::size_t count = 0;
  for (std::size_t tile = 0; tile < tiles_.size(); ++tile) {
    if (looks.least[tile] >= limit) continue;
    for (std::size_t k = 0; k < TILE; ++k) {
      const i32 distance = std::max(looks.distances[tile][k], looks.left_out[tile][k]);
      if (distance >= limit) continue;
      const int shape_class = tables_.clusters[tile * TILE + k].shape_class;
      if (count == 0 || found[count - 1].shape_class != shape_class) found[count++] = {distance, shape_class};
      found[count - 1].distance = std::min(found[count - 1].distance, distance);
    }
  }
  const auto nearer = [](const SHAPE_MATCH& a, const SHAPE_MATCH& b) {
    return a.distance != b.distance ? a.distance < b.distance : a.shape_class < b.shape_class;
  };
  const std::size_t kept = std::min(count, matches.size());
  std::partial_sort_copy(found.begin(), found.begin() + static_cast<std::ptrdiff_t>(count), matches.begin(),
                         matches.begin() + static_cast<std::ptrdiff_t>(kept), nearer);
  if (!glyph.has_lines)
    for (SHAPE_MATCH& match : matches.first(kept)) match.distance += UNKNOWN * UNIT;
  return kept;
}

void SHAPE_LIBRARY::ask_pair_tests(const GLYPH_FEATURES& glyph, std::span<SHAPE_MATCH> matches) const {
  constexpr std::size_t ASKED = 4;
  std::array<i32, ASKED> costs{};
  std::size_t count = 0;
  while (count < std::min(matches.size(), ASKED) && matches[count].distance <= matches[0].distance + WINDOW)
    costs[count] = matches[count].distance, ++count;
  const auto by_pair = [](const SHAPE_PAIR_TEST& test) { return std::pair(test.a, test.b); };
  for (std::size_t i = 0; i < count; ++i)
    for (std::size_t j = i + 1; j < count; ++j) {
      const auto [a, b] = std::minmax(matches[i].shape_class, matches[j].shape_class);
      const std::pair<u8, u8> pair(static_cast<u8>(a), static_cast<u8>(b));
      const auto test = std::ranges::lower_bound(tables_.tests, pair, {}, by_pair);
      // Without a test the distances speak once more: a class must not win because nothing was asked about it.
      i32 for_i = (matches[j].distance - matches[i].distance) * Z_UNIT / VOTE;
      if (test != tables_.tests.end() && by_pair(*test) == pair)
        for_i = test_value(*test, glyph) * (matches[i].shape_class == a ? 1 : -1);
      costs[i] += cost_of_vote(for_i);
      costs[j] += cost_of_vote(-for_i);
    }
  const auto best = std::min_element(costs.begin(), costs.begin() + static_cast<std::ptrdiff_t>(count)) - costs.begin();
  for (auto i = static_cast<std::size_t>(best); i > 0; --i)
    std::swap(matches[i].shape_class, matches[i - 1].shape_class);
}

std::size_t SHAPE_LIBRARY::find(const GLYPH_FEATURES& glyph, const SHAPE_CLASS_MASK& mask,
                                std::span<SHAPE_MATCH> matches) const {
  const std::size_t count = nearest(glyph, mask, matches);
  if (count > 1) ask_pair_tests(glyph, matches.first(count));
  return count;
}

}  // namespace zenk
