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

// Farther than any cluster can be by a first look, and within 16 bits with one.
constexpr i16 NO_CLUSTER = 20000;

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

  first_looks_.resize((clusters.size() + TILE - 1) / TILE);
  second_looks_.resize(clusters.size());
  for (std::size_t k = 0; k < clusters.size(); ++k) {
    FIRST_LOOK& first = first_looks_[k / TILE];
    for (std::size_t i = 0; i < order_.size(); ++i) {
      const i16 mean = clusters[k].mean[order_[i]], weight = clusters[k].weight[order_[i]];
      if (i < FIRST)
        first.mean[i][k % TILE] = mean, first.weight[i][k % TILE] = weight;
      else
        second_looks_[k].mean[i - FIRST] = mean, second_looks_[k].weight[i - FIRST] = weight;
    }
    for (std::size_t holes = 0; holes < first.base.size(); ++holes)
      first.base[holes][k % TILE] = static_cast<i16>(clusters[k].constant + 4 * clusters[k].holes[holes]);
  }
  for (std::size_t k = clusters.size(); k < first_looks_.size() * TILE; ++k)
    for (LANES& base : first_looks_.back().base) base[k % TILE] = NO_CLUSTER;
}

SHAPE_LIBRARY::INPUT SHAPE_LIBRARY::in_order(const GLYPH_FEATURES& glyph) const {
  INPUT input;
  for (std::size_t i = 0; i < order_.size(); ++i) {
    input.values[i] = glyph.values[order_[i]];
    input.used[i] = glyph.has_lines || order_[i] < GLYPH_FEATURES::TOP ? -1 : 0;
  }
  return input;
}

ZENK_WIDE void SHAPE_LIBRARY::look_at_all(const INPUT& input, std::span<const FIRST_LOOK> clusters, u8 holes,
                                          LOOK* looks) {
  for (const FIRST_LOOK& look : clusters) {
    LANES sums = look.base[holes];
    for (std::size_t i = 0; i < FIRST; ++i)
      for (std::size_t k = 0; k < TILE; ++k)
        sums[k] = static_cast<i16>(
            sums[k] + part_of_distance(input.values[i], input.used[i], look.mean[i][k], look.weight[i][k]));
    i16 least = sums[0];
    for (const i16 sum : sums) least = sum < least ? sum : least;
    *looks++ = {sums, least};
  }
}

ZENK_WIDE i32 SHAPE_LIBRARY::second_look(const INPUT& input, const SECOND_LOOK& cluster) {
  std::array<i16, REST> parts;
  for (std::size_t i = 0; i < REST; ++i)
    parts[i] = part_of_distance(input.values[FIRST + i], input.used[FIRST + i], cluster.mean[i], cluster.weight[i]);
  i16 sum = 0;
  for (const i16 part : parts) sum = static_cast<i16>(sum + part);
  return sum;
}

std::size_t SHAPE_LIBRARY::nearest(const GLYPH_FEATURES& glyph, const SHAPE_CLASS_MASK& mask,
                                   std::span<SHAPE_MATCH> matches) const {
  constexpr i32 UNKNOWN = GLYPH_FEATURES::VALUES - GLYPH_FEATURES::TOP;  // each adds a squared spread
  const INPUT input = in_order(glyph);
  std::array<LOOK, MOST_SHAPE_CLUSTERS / TILE> all_looks;
  const std::span<LOOK> looks(all_looks.data(), first_looks_.size());
  look_at_all(input, first_looks_, glyph.holes, looks.data());
  // Visits the clusters of the mask that look nearer than a limit, which may shrink on the way.
  const auto visit_nearer = [&](const i32& limit, auto&& visit) {
    for (std::size_t t = 0; t < looks.size(); ++t) {
      if (looks[t].least >= limit) continue;
      for (std::size_t k = 0; k < TILE; ++k) {
        if (looks[t].distances[k] >= limit || looks[t].distances[k] >= NO_CLUSTER) continue;
        const std::size_t cluster = t * TILE + k, shape_class = tables_.clusters[cluster].shape_class;
        if (mask[shape_class]) visit(looks[t].distances[k], cluster, shape_class);
      }
    }
  };

  // The cluster that looks nearest sets the limit for all others.
  constexpr i32 FAR = NO_CLUSTER;
  i32 limit = FAR;
  std::size_t likely = 0;
  visit_nearer(limit, [&](i32 distance, std::size_t cluster, std::size_t) { limit = distance, likely = cluster; });
  if (limit == FAR) return 0;
  limit += second_look(input, second_looks_[likely]) + WINDOW + 1;
  std::array<SHAPE_MATCH, MOST_SHAPE_CLASSES> found;
  std::size_t count = 0;
  visit_nearer(limit, [&](i32 distance, std::size_t cluster, std::size_t c) {
    distance += second_look(input, second_looks_[cluster]);
    if (distance >= limit) return;
    limit = std::min(limit, distance + WINDOW + 1);
    const int shape_class = static_cast<int>(c);
    if (count == 0 || found[count - 1].shape_class != shape_class) found[count++] = {distance, shape_class};
    found[count - 1].distance = std::min(found[count - 1].distance, distance);
  });
  const auto nearer = [](const SHAPE_MATCH& a, const SHAPE_MATCH& b) {
    return a.distance != b.distance ? a.distance < b.distance : a.shape_class < b.shape_class;
  };
  const std::size_t wanted = std::min(count, matches.size());
  std::partial_sort_copy(found.begin(), found.begin() + static_cast<std::ptrdiff_t>(count), matches.begin(),
                         matches.begin() + static_cast<std::ptrdiff_t>(wanted), nearer);
  std::size_t kept = 0;
  while (kept < wanted && matches[kept].distance < limit) ++kept;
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
