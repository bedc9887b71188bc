// Where a set of values falls best into a lower and an upper group.
#pragma once

#include <optional>
#include <vector>

#include "host/base/statistics.h"
#include "host/base/types.h"

namespace zenk {

// A value, and the groups that a split behind it makes.
struct STAT_PAIR {
  f32 value = 0;
  STAT_1D lower;  // up to the value
  STAT_1D upper;
  f32 score = 0;  // how far the groups lie apart, measured by their spread; 0 for fewer than three values
};

inline f64 stat_pair_count(const STAT_PAIR& pair) { return pair.lower.count() + pair.upper.count(); }
f32 stat_pair_compute_score(const STAT_PAIR& pair);
// The best split, of equal ones that behind the greatest value; none without values. Sorts the values.
std::optional<STAT_PAIR> stat_pair_best_split(std::vector<f32>& values);

}  // namespace zenk
