// Order statistics and robust centres against plain computations on the same samples.
#include "host/base/statistics.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <random>
#include <vector>

namespace zenk {
namespace {

// The sample of a fractional rank in a sorted list.
f64 item(const std::vector<i32>& sorted, f64 rank) {
  // A rank past either end takes the end sample. The list must not be empty, or size() - 1 wraps
  // around; the caller skips that case.
  rank = std::clamp(rank, 0.0, static_cast<f64>(sorted.size() - 1));
  const std::size_t below = static_cast<std::size_t>(rank), above = std::min(below + 1, sorted.size() - 1);
  // Ranks between two samples are interpolated: in {1, 3}, rank 0.5 gives 1 + 0.5 * 2 = 2.
  return sorted[below] + (rank - static_cast<f64>(below)) * (sorted[above] - sorted[below]);
}

TEST(StatisticsTest, HistogramAgreesWithSortedSamples) {
  std::mt19937 random(7);
  for (int round = 0; round < 200; ++round) {
    // The range may be a single value, as hi can equal lo.
    const i32 lo = static_cast<i32>(random() % 41) - 20, hi = lo + static_cast<i32>(random() % 60);
    HISTOGRAM histogram;
    histogram.set_min_max(lo, hi);
    std::vector<i32> samples;
    for (int n = 1 + static_cast<int>(random() % 30); n > 0; --n) {
      // Runs from lo - 3 to hi + 3, so up to three values on each side must be ignored by the
      // histogram.
      const i32 value = lo - 3 + static_cast<i32>(random() % static_cast<u32>(hi - lo + 7));  // some lie outside
      const i32 weight = 1 + static_cast<i32>(random() % 3);
      histogram.add(value, weight);
      // A weight counts as that many equal samples, which lets the plain list below serve as the
      // truth for weighted adds.
      if (value >= lo && value <= hi) samples.insert(samples.end(), static_cast<std::size_t>(weight), value);
    }
    ASSERT_EQ(histogram.total_count(), static_cast<i32>(samples.size()));
    // Every draw of a round may have fallen outside; the medians then fall back to the lower
    // bound.
    if (samples.empty()) {
      EXPECT_EQ(histogram.median(), lo);
      EXPECT_EQ(histogram.modian(), lo);
      continue;
    }
    std::sort(samples.begin(), samples.end());
    const f64 last = static_cast<f64>(samples.size() - 1);
    // Fraction f is the rank f * (count - 1), so 0 and 1 are the smallest and the largest sample.
    for (const f64 f : {0.0, 0.25, 0.5, 0.9, 1.0}) EXPECT_NEAR(histogram.fractile(f), item(samples, last * f), 1e-9);
    EXPECT_NEAR(histogram.nth_item(last + 5), samples.back(), 1e-9);

    const f64 n = static_cast<f64>(samples.size());
    const f64 mean = std::accumulate(samples.begin(), samples.end(), 0.0) / n;
    f64 squares = 0;
    for (const i32 v : samples) squares += (v - mean) * (v - mean);
    EXPECT_NEAR(histogram.mean(), mean, 1e-9);
    // The divisor is n - 1; a single sample has to give 0 and not a division by zero.
    EXPECT_NEAR(histogram.sd(), n > 1 ? std::sqrt(squares / (n - 1)) : 0, 1e-9);

    // The walk over the modes: falling count, equal counts by rising value.
    std::map<i32, i32> counts;
    for (const i32 v : samples) ++counts[v];
    std::vector<std::pair<i32, i32>> expected, walked;
    // The count is negated so that an ascending sort of the pairs puts the most frequent value
    // first and breaks ties by the smaller value.
    for (const auto& [value, count] : counts) expected.emplace_back(-count, value);
    std::sort(expected.begin(), expected.end());
    // An empty mode starts the walk and an empty result ends it, so each distinct value must turn
    // up once.
    for (auto mode = histogram.next_mode({}); mode; mode = histogram.next_mode(mode))
      walked.emplace_back(-histogram.count(*mode), *mode);
    EXPECT_EQ(walked, expected);
    EXPECT_EQ(histogram.mode(), expected.front().second);
    const auto equals = std::count_if(expected.begin(), expected.end(),
                                      [&](const auto& entry) { return entry.first == expected.front().first; });
    // The modian is the middle one of the equally frequent top values, the lower middle if their
    // number is even: with 4 of them, index (4 - 1) / 2 = 1.
    EXPECT_EQ(histogram.modian(), expected[static_cast<std::size_t>(equals - 1) / 2].second);
  }
}

TEST(StatisticsTest, TrimmedMeanDropsBothEnds) {
  struct Row {
    std::vector<i32> samples;
    i32 low_percent, low_count, high_percent, high_count;
    i32 mean;
  };
  const Row rows[] = {
      {{}, 5, 1, 5, 1, 0},
      {{7}, 100, 9, 100, 9, 7},
      {{900, 1, 2, 3, -900}, 5, 1, 5, 1, 2},                // (5 - 1) / 4 = 1 from each end
      {{1, 2, 90}, 5, 1, 5, 1, 31},                         // too few to drop any
      {{1, 2, 3, 4, 5, 6, 7, 8, 9, 1000}, 5, 5, 50, 5, 4},  // 2 below, 5 above: 3 to 5
      {{-1, -2}, 0, 0, 0, 0, -2},                           // halves go away from zero
  };
  // In the row of ten samples 3, 4 and 5 remain, which gives 4. In the last row the mean of -1.5
  // becomes -2. No samples give 0, and 100 percent still leaves a lone sample standing.
  for (const Row& row : rows) {
    CMean mean;
    mean.Init();
    for (const i32 v : row.samples) mean.Add(v);
    EXPECT_EQ(mean.Get(row.low_percent, row.low_count, row.high_percent, row.high_count), row.mean);
  }
}

// QSort sees only indices and an opaque pointer, so these callbacks do the work on the items. The
// second half of each pair is its first position, which by_key leaves out: equal keys that changed
// their order then show up in the comparison.
struct Sorted {
  std::vector<std::pair<i32, i32>> items;
  int swaps = 0;
  static i32 by_key(i32 i, i32 j, void* data) {
    const auto& items = static_cast<Sorted*>(data)->items;
    // The difference cannot overflow, since the keys lie between 0 and 19.
    return items[i].first - items[j].first;
  }
  static void swap(i32 i, i32 j, void* data) {
    auto* sorted = static_cast<Sorted*>(data);
    std::swap(sorted->items[i], sorted->items[j]);
    ++sorted->swaps;
  }
};

TEST(StatisticsTest, QSortIsStableAndSwapsLittle) {
  std::mt19937 random(3);
  for (i32 n = 0; n < 200; ++n) {
    Sorted data;
    for (i32 i = 0; i < n; ++i) data.items.emplace_back(static_cast<i32>(random() % 20), i);
    auto expected = data.items;
    std::stable_sort(expected.begin(), expected.end(), [](auto a, auto b) { return a.first < b.first; });
    QSort(n, Sorted::by_key, Sorted::swap, &data);
    ASSERT_EQ(data.items, expected);
    // Putting n items in place takes at most n - 1 swaps if each swap settles one for good. The
    // max covers the empty list.
    EXPECT_LE(data.swaps, std::max(0, n - 1));
  }
}

TEST(StatisticsTest, LineThroughPointsAndWithoutSpread) {
  LINLSQ line;
  for (const f64 x : {10.0, 20.0, 30.0}) line.add(x, 3 + x / 2);
  line.add(25, 900, 2);
  // Taking the outlier away with the same weight must leave the sums as if it had never been
  // added.
  line.remove(25, 900, 2);
  EXPECT_NEAR(line.m(), 0.5, 1e-9);
  EXPECT_NEAR(line.c(line.m()), 3, 1e-9);
  // The line with offset 4 runs 1 above each of the three points, so the root mean square is 1.
  EXPECT_NEAR(line.rms(0.5, 4), 1, 1e-6);

  LINLSQ upright;
  for (const f64 y : {1.1, 7.3, 9.9}) upright.add(1000.1, y);
  // With one x for all points the slope is undefined and must be exactly 0, even though sums of
  // 1000.1 may leave rounding errors. The offset is then the mean of y, 18.3 / 3 = 6.1.
  EXPECT_EQ(upright.m(), 0);
  EXPECT_NEAR(upright.c(0), 6.1, 1e-9);
}

// The larger magnitude may be up to the given factor times the smaller, limit included: 12 / 10
// passes at 1.2. Opposite signs do not match, and zero matches only zero.
TEST(StatisticsTest, NearnessIsARatio) {
  EXPECT_TRUE(approximately_equal_double(10, 12, 1.2));
  EXPECT_TRUE(approximately_equal_double(-12, -10, 1.2));
  EXPECT_FALSE(approximately_equal_double(10, 12.1, 1.2));
  EXPECT_FALSE(approximately_equal_double(-1, 1, 4));
  EXPECT_FALSE(approximately_equal_double(0, 1e-9, 4));
  EXPECT_TRUE(approximately_equal_double(0, 0, 1));
}

}  // namespace
}  // namespace zenk
