// Sums, order statistics and robust centres, and the one way to form a limit from a product.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "host/base/types.h"

namespace zenk {

// The double product rounded once to float. Limits that are products are formed so and compared as float: several fall
// on whole numbers, where a second rounding would decide differently.
inline f32 dblmuldbl(f64 a, f64 b) { return static_cast<f32>(a * b); }
inline void dblmuldbl(f64 a, f64 b, f32& out) { out = dblmuldbl(a, b); }

// floor(sqrt(k)).
extern const std::array<u8, 1024> sqrt_tab;

// Equal, or of one sign and not farther apart than the ratio `factor`. Never an absolute difference; 0 equals only 0.
bool approximately_equal_double(f64 a, f64 b, f64 factor);
bool approximately_equal_int(i32 a, i32 b, f64 factor);

// Sorts n items that only the caller can reach: ascending by `compare(i, j, data) < 0`, moved by `swap(i, j, data)`.
// Equal items keep their order. O(n log n) comparisons, all before the first swap; at most n - 1 swaps.
void QSort(i32 n, i32 (*compare)(i32, i32, void*), void (*swap)(i32, i32, void*), void* data);

// A weight for each integer of a range. Values outside the range are dropped; without a range all are.
class HISTOGRAM {
 public:
  void set_min_max(i32 lo, i32 hi);  // also clears the counts
  void add(i32 value, i32 weight = 1) {
    const i64 bin = static_cast<i64>(value) - lo_;
    if (bin >= 0 && bin < static_cast<i64>(bins_.size())) bins_[bin] += weight, total_ += weight;
  }
  void clear();  // drops counts and range
  i32 count(i32 value) const;
  i32 count(i32 from, i32 to) const;  // ends included
  i32 total_count() const;
  i32 lo() const { return lo_; }
  i32 hi() const { return lo_ + static_cast<i32>(bins_.size()) - 1; }

  // Order statistics. An empty histogram answers the low end of its range.
  // The sample of that 0-based rank; a fractional rank lies on the line between its neighbours, others are clamped.
  f64 nth_item(f64 rank) const;
  f64 median() const { return fractile(0.5); }
  f64 fractile(f64 f) const { return nth_item(static_cast<f64>(total_ - 1) * f); }
  i32 mode() const;    // the fullest bin, the lowest of equals
  i32 modian() const;  // the lower median of all values that share the greatest count
  // Values by falling count, equal counts by rising value: {} gives the first, nothing follows the last filled bin.
  std::optional<i32> next_mode(std::optional<i32> previous) const;

  // 0 when empty; the deviation is the sample form (n - 1).
  f64 mean() const { return mean(lo(), hi()); }
  f64 sd() const { return sd(lo(), hi()); }
  f64 mean(i32 from, i32 to) const;
  f64 sd(i32 from, i32 to) const;

 private:
  // The bins of a range of values, cut to the histogram's own; `from` becomes the first one's value.
  std::span<const i64> window(i32& from, i32 to) const;

  i32 lo_ = 0;
  i64 total_ = 0;  // 64 bits, like the bins: summed weights of a noisy page pass 2^31
  std::vector<i64> bins_;
};

// Mean (0 when empty) and sample deviation (0 below a weight of 2) of weighted values.
class STAT_1D {
 public:
  void clear() { *this = {}; }
  void add(f64 value, f64 weight = 1);
  f64 count() const { return n_; }
  f64 mean() const;
  f64 sd() const;

 private:
  f64 n_ = 0, sum_ = 0, squares_ = 0;
};

// A weighted least-squares line y = m x + c.
class LINLSQ {
 public:
  void clear() { *this = {}; }
  void add(f64 x, f64 y, f64 weight = 1);
  void remove(f64 x, f64 y, f64 weight = 1) { add(x, y, -weight); }
  f64 count() const { return n_; }
  f64 m() const;                // slope; 0 when x has no spread
  f64 c(f64 slope) const;       // offset for a given slope; 0 without samples
  f64 rms(f64 m, f64 c) const;  // root mean square of y - m x - c; never NaN

 private:
  f64 n_ = 0, x_ = 0, y_ = 0, xx_ = 0, xy_ = 0, yy_ = 0;
};

// A trimmed mean. Get(a, b, c, d) drops max(n a / 100, min(b, (n - 1) / 4)) samples from the low end and the same with
// c and d from the high end, keeping at least one; 0 without samples. The integer form rounds half away from zero.
template <class T>
class TRIMMED_MEAN {
 public:
  void Init() { samples_.clear(); }
  void Add(T value) { samples_.push_back(value); }
  T Get(i32 low_percent, i32 low_count, i32 high_percent, i32 high_count) const;
  T Get(i32 percent, i32 count) const { return Get(percent, count, percent, count); }

 private:
  std::vector<T> samples_;
};
extern template class TRIMMED_MEAN<i32>;
extern template class TRIMMED_MEAN<f32>;
using CMean = TRIMMED_MEAN<i32>;
using CMeanf = TRIMMED_MEAN<f32>;

}  // namespace zenk
