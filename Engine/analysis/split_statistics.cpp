/*
 * Sorts the values, sums them from below, then walks down from the greatest, so that each split
 * has both its groups at hand without adding them up anew.
 */
#include "Engine/analysis/split_statistics.h"

#include <algorithm>

namespace zenk {

namespace {

constexpr f32 NO_SPLIT = -1;  // worse than any split of sorted values

}  // namespace

f32 stat_pair_compute_score(const STAT_PAIR& pair) {
  constexpr f64 LEAST_VALUES = 3, LEAST_SPREAD = 1.0;
  const f64 count = stat_pair_count(pair);
  if (count < LEAST_VALUES) return 0;
  if (pair.upper.count() == 0) return NO_SPLIT;
  // Each deviation counts as at least 1, so groups of equal values do not divide by zero. Split
  // behind the second, 1, 1 and 5 score (5 - 1) * 3 / 3 = 4.
  const f64 spread = pair.lower.count() * std::max(pair.lower.sd(), LEAST_SPREAD) +
                     pair.upper.count() * std::max(pair.upper.sd(), LEAST_SPREAD);
  return static_cast<f32>((pair.upper.mean() - pair.lower.mean()) * count / spread);
}

std::optional<STAT_PAIR> stat_pair_best_split(std::vector<f32>& values) {
  std::ranges::sort(values);
  std::vector<STAT_1D> lower;
  STAT_1D sum;
  for (const f32 value : values) {
    sum.add(value);
    lower.push_back(sum);
  }
  std::optional<STAT_PAIR> best;
  STAT_1D upper;
  for (std::size_t i = values.size(); i-- > 0;) {
    STAT_PAIR pair{values[i], lower[i], upper};
    pair.score = stat_pair_compute_score(pair);
    if (!best || pair.score > best->score) best = pair;
    upper.add(values[i]);
  }
  return best;
}

}  // namespace zenk
