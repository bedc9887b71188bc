/*
 * Ranks the shape classes by their distance from the features of a glyph. The constructor lays the
 * clusters out in tiles of 32 lanes, and select marks once which tiles and lanes a set of classes
 * needs. find then calls nearest, which measures those tiles and keeps the best distance of each
 * class, and lets ask_pair_tests choose the winner among the first few. A selection holds tile
 * numbers, so it fits only a library with the same clusters in the same order.
 */
#include "Engine/classifiers/csel/shape_library.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

#include "host/base/wide_code.h"

namespace zenk {
namespace {

// A feature adds 25 squared spreads at most, so that one odd cell does not rule a shape out.
constexpr i32 MOST = 25 * SHAPE_LIBRARY::UNIT, AT_MOST = 1280;  // AT_MOST^2 / 2^12 = MOST

// (off * weight)^2 / 2^12, at most MOST. Written in 16 bits, which the compiler turns into vectors of eight.
inline i16 part_of_distance(i16 value, u16 mean_and_weight) {
  const i16 mean = static_cast<i16>(mean_and_weight & 0xff), weight = static_cast<i16>(mean_and_weight >> 8);
  // With a weight of 16, a value 10 above the mean gives 160, and 160^2 / 2^12 is 6 sixteenths of
  // a squared spread. The product fits i16 only because read_shapes refuses weights above 128.
  i16 off = static_cast<i16>((value - mean) * weight);
  off = off < AT_MOST ? off : AT_MOST;
  off = off > -AT_MOST ? off : -AT_MOST;
  // The factor 4 is squared too, so that shifting by 16 divides by 2^12 in all. It comes after the
  // cap, where 1280 * 4 = 5120 cannot overflow.
  off = static_cast<i16>(off * 4);
  return static_cast<i16>((off * off) >> 16);
}
static_assert(AT_MOST * AT_MOST >> 12 == MOST);

constexpr i16 FAR = 32767;  // farther than any cluster

// What the votes of pair tests cost: 160 * ln(1 + e^-z) for z from -8 to 8 in sixteenths. A tenth of a distance weighs
// as much as a natural logarithm.
constexpr i32 Z_UNIT = 16, Z_MOST = 8 * Z_UNIT, VOTE = 10 * SHAPE_LIBRARY::UNIT;

i32 cost_of_vote(i32 z) {
  // Built at the first call. The entry for z = 0 is 160 * ln 2, rounded to 111.
  static const auto costs = [] {
    std::array<i16, 2 * Z_MOST + 1> table;
    for (i32 i = -Z_MOST; i <= Z_MOST; ++i)
      table[i + Z_MOST] = static_cast<i16>(std::lround(VOTE * std::log1p(std::exp(-f64{1} * i / Z_UNIT))));
    return table;
  }();
  // Beyond the table the curve is as good as straight: 0 on one side, and 10 for each sixteenth on
  // the other, so that z = -129 costs 1290 after the 1280 of the last entry.
  if (z > Z_MOST) return 0;
  if (z < -Z_MOST) return -z * (VOTE / Z_UNIT);
  return costs[z + Z_MOST];
}

i32 test_value(const SHAPE_PAIR_TEST& test, const GLYPH_FEATURES& glyph) {
  constexpr i32 MUCH = 1 << 20;
  // The sum is kept in 64 bits and the result is in sixteenths: a sum of 384 with shift 7 gives
  // 48, which is z = 3. The clamp keeps a vote below some 10.5 million, so the three votes that a
  // candidate can get fit an i32.
  i64 sum = i64{test.bias} + test.weights.back() * 50 * glyph.holes;
  for (std::size_t i = 0; i < glyph.values.size(); ++i) sum += test.weights[i] * glyph.values[i];
  return static_cast<i32>(std::clamp<i64>(sum * Z_UNIT >> test.shift, -MUCH, MUCH));
}

}  // namespace

SHAPE_LIBRARY::SHAPE_LIBRARY(SHAPE_TABLES tables) : tables_(std::move(tables)) {
  const std::vector<SHAPE_CLUSTER>& clusters = tables_.clusters;
  // Rounded up: 33 clusters take two tiles. The lanes left over stay zero and would look like near
  // clusters of class 0, but select marks them as left out.
  tiles_.resize((clusters.size() + TILE - 1) / TILE);
  classes_.resize(tiles_.size() * TILE);
  for (std::size_t k = 0; k < clusters.size(); ++k) {
    CLUSTERS& tile = tiles_[k / TILE];
    classes_[k] = clusters[k].shape_class;
    for (std::size_t i = 0; i < GLYPH_FEATURES::VALUES; ++i)
      tile.means_and_weights[i][k % TILE] = static_cast<u16>(clusters[k].mean[i] | clusters[k].weight[i] << 8);
    // The holes are in quarters of a squared spread, and times 4 makes them sixteenths like the
    // constant.
    for (std::size_t holes = 0; holes < tile.base.size(); ++holes)
      tile.base[holes][k % TILE] = static_cast<i16>(clusters[k].constant + 4 * clusters[k].holes[holes]);
  }
  // Index + 1 is stored, so that 0 can stand for a pair without a test. If a pair occurs twice,
  // the later test counts.
  tests_of_pairs_.resize(tables_.tests.empty() ? 0 : MOST_SHAPE_CLASSES * MOST_SHAPE_CLASSES);
  for (std::size_t i = 0; i < tables_.tests.size(); ++i)
    tests_of_pairs_[pair_index(tables_.tests[i].a, tables_.tests[i].b)] = static_cast<u16>(i + 1);
}

SHAPE_SELECTION SHAPE_LIBRARY::select(const SHAPE_CLASS_MASK& classes) const {
  SHAPE_SELECTION asked;
  for (std::size_t tile = 0; tile < tiles_.size(); ++tile) {
    LANES left_out;
    // Every lane starts as left out, also those behind the last cluster; only the clusters asked
    // for are set to 0.
    left_out.fill(FAR);
    const std::size_t from = tile * TILE, to = std::min(from + TILE, tables_.clusters.size());
    for (std::size_t k = from; k < to; ++k)
      if (classes[tables_.clusters[k].shape_class]) left_out[k - from] = 0;
    if (std::ranges::count(left_out, 0) == 0) continue;
    asked.tiles.push_back(static_cast<u16>(tile));
    asked.left_out.push_back(left_out);
  }
  return asked;
}

// All features stand side by side in one step, so that sums stay in registers.
template <std::size_t... I>
[[gnu::always_inline]] inline void SHAPE_LIBRARY::add_features(const GLYPH_FEATURES& glyph, const CLUSTERS& tile,
                                                               LANES& sums, std::index_sequence<I...>) {
  for (std::size_t k = 0; k < TILE; ++k) {
    i16 sum = sums[k];
    ((sum = static_cast<i16>(sum + part_of_distance(glyph.values[I], tile.means_and_weights[I][k]))), ...);
    sums[k] = sum;
  }
}

ZENK_WIDE void SHAPE_LIBRARY::measure(const GLYPH_FEATURES& glyph, const CLUSTERS* tiles, const SHAPE_SELECTION& asked,
                                      DISTANCES& distances) {
  for (std::size_t t = 0; t < asked.tiles.size(); ++t) {
    const CLUSTERS& tile = tiles[asked.tiles[t]];
    const LANES& left_out = asked.left_out[t];
    // The number of holes is used as an index here and must not exceed MOST_HOLES.
    LANES sums = tile.base[glyph.holes];
    if (glyph.has_lines)
      add_features(glyph, tile, sums, std::make_index_sequence<GLYPH_FEATURES::VALUES>());
    else
      add_features(glyph, tile, sums, std::make_index_sequence<GLYPH_FEATURES::TOP>());
    i16 least = FAR;
    for (std::size_t k = 0; k < TILE; ++k) {
      // A maximum instead of a branch: 0 leaves the distance as it is, FAR covers it.
      sums[k] = sums[k] > left_out[k] ? sums[k] : left_out[k];
      least = sums[k] < least ? sums[k] : least;
    }
    distances.of_clusters[t] = sums, distances.least[t] = least;
  }
}

// The distances up to the limit: a bit for each.
ZENK_WIDE u32 SHAPE_LIBRARY::that_are_near(const LANES& distances, i16 limit) {
  // Lane k becomes bit k, so a tile can have no more lanes than u32 has bits.
  u32 bits = 0;
  for (u32 k = 0; k < TILE; ++k) bits |= distances[k] <= limit ? 1u << k : 0u;
  return bits;
}

std::size_t SHAPE_LIBRARY::nearest(const GLYPH_FEATURES& glyph, const SHAPE_SELECTION& asked,
                                   std::span<SHAPE_MATCH> matches) const {
  constexpr i32 UNKNOWN = GLYPH_FEATURES::VALUES - GLYPH_FEATURES::TOP;  // each adds a squared spread
  const std::size_t tile_count = asked.tiles.size();
  if (tile_count == 0) return 0;
  DISTANCES distances;
  measure(glyph, tiles_.data(), asked, distances);
  // Only the first `tile_count` entries have been written by measure; the rest are not
  // initialized.
  const i32 nearest = *std::min_element(distances.least.begin(), distances.least.begin() + tile_count);
  // Stays below FAR, so that lanes left out never pass. With the nearest at 200, the limit is 200
  // + 720 = 920.
  const i16 limit = static_cast<i16>(std::min(nearest + WINDOW, FAR - 1));

  std::array<SHAPE_MATCH, MOST_SHAPE_CLASSES> found;
  std::size_t count = 0;
  for (std::size_t t = 0; t < tile_count; ++t) {
    if (distances.least[t] > limit) continue;
    const std::size_t first = std::size_t{asked.tiles[t]} * TILE;
    for (u32 near = that_are_near(distances.of_clusters[t], limit); near != 0; near &= near - 1) {
      const std::size_t k = static_cast<std::size_t>(std::countr_zero(near));
      const i32 distance = distances.of_clusters[t][k];
      const int shape_class = classes_[first + k];
      // Clusters are ordered by class and tiles are visited in rising order, so the clusters of a
      // class follow each other even across tiles. Looking at the last entry is enough, and
      // `found` gets one entry for each class.
      if (count == 0 || found[count - 1].shape_class != shape_class) found[count++] = {distance, shape_class};
      found[count - 1].distance = std::min(found[count - 1].distance, distance);
    }
  }
  // Equal distances are ordered by class number, which keeps the result the same from run to run.
  const auto nearer = [](const SHAPE_MATCH& a, const SHAPE_MATCH& b) {
    return a.distance != b.distance ? a.distance < b.distance : a.shape_class < b.shape_class;
  };
  const std::size_t kept = std::min(count, matches.size());
  std::partial_sort_copy(found.begin(), found.begin() + static_cast<std::ptrdiff_t>(count), matches.begin(),
                         matches.begin() + static_cast<std::ptrdiff_t>(kept), nearer);
  // measure skipped the features from TOP on. Each is made up for with one squared spread, the
  // same for every class, so the order does not change.
  if (!glyph.has_lines)
    for (SHAPE_MATCH& match : matches.first(kept)) match.distance += UNKNOWN * UNIT;
  return kept;
}

// Expects at least one match, sorted by distance. Each candidate starts with its own distance as
// cost, every pair adds a vote to both sides, and the lowest total wins.
void SHAPE_LIBRARY::ask_pair_tests(const GLYPH_FEATURES& glyph, std::span<SHAPE_MATCH> matches) const {
  constexpr std::size_t ASKED = 4;
  std::array<i32, ASKED> costs{};
  std::size_t count = 0;
  while (count < std::min(matches.size(), ASKED) && matches[count].distance <= matches[0].distance + WINDOW)
    costs[count] = matches[count].distance, ++count;
  for (std::size_t i = 0; i < count; ++i)
    for (std::size_t j = i + 1; j < count; ++j) {
      const auto [a, b] = std::minmax(matches[i].shape_class, matches[j].shape_class);
      const u16 test = tests_of_pairs_.empty() ? u16{0} : tests_of_pairs_[pair_index(a, b)];
      // Without a test the distances speak once more: a class must not win because nothing was asked about it.
      i32 for_i = (matches[j].distance - matches[i].distance) * Z_UNIT / VOTE;
      // A test speaks for its lower class a, so the sign turns when i is b.
      if (test > 0) for_i = test_value(tables_.tests[test - 1u], glyph) * (matches[i].shape_class == a ? 1 : -1);
      costs[i] += cost_of_vote(for_i);
      costs[j] += cost_of_vote(-for_i);
    }
  // The first of equal costs is taken, which leaves the nearer class in front.
  const auto best = std::min_element(costs.begin(), costs.begin() + static_cast<std::ptrdiff_t>(count)) - costs.begin();
  // Only the classes move, each one before the winner going back by one place: A B C with C as
  // winner becomes C A B, while the distances stay where they are.
  for (auto i = static_cast<std::size_t>(best); i > 0; --i)
    std::swap(matches[i].shape_class, matches[i - 1].shape_class);
}

std::size_t SHAPE_LIBRARY::find(const GLYPH_FEATURES& glyph, const SHAPE_SELECTION& asked,
                                std::span<SHAPE_MATCH> matches) const {
  const std::size_t count = nearest(glyph, asked, matches);
  if (count > 1) ask_pair_tests(glyph, matches.first(count));
  return count;
}

}  // namespace zenk
