/*
 * Computes averages, spreads, ranks and fitted lines, and sorts items that only its caller can
 * reach. HISTOGRAM keeps one count for each integer value and works from the counts, with window
 * cutting a range down to the bins that exist. STAT_1D and LINLSQ keep weighted sums instead of
 * samples, while TRIMMED_MEAN keeps the samples and sorts a copy. Without samples, the means and
 * spreads answer 0 instead of dividing by zero.
 */
#include "host/base/statistics.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace zenk {
namespace {

constexpr std::array<u8, 1024> square_roots() {
  std::array<u8, 1024> roots{};
  u32 root = 0;
  for (u32 k = 0; k < roots.size(); ++k) {
    // From one k to the next the root grows by one at most, so one test is enough: at k = 9 it
    // goes from 2 to 3. The last root is 31.
    if ((root + 1) * (root + 1) <= k) ++root;
    roots[k] = static_cast<u8>(root);
  }
  return roots;
}

i32 saturated(i64 count) { return static_cast<i32>(std::clamp<i64>(count, INT32_MIN, INT32_MAX)); }

}  // namespace

// The initialiser is a constant expression, so the table is filled before constructors of static
// objects run.
const std::array<u8, 1024> sqrt_tab = square_roots();

bool approximately_equal_double(f64 a, f64 b, f64 factor) {
  if (a == b) return true;
  const bool one_sign = (a > 0 && b > 0) || (a < 0 && b < 0);
  // Tested both ways, so the order of a and b does not matter. With factor 1.25, 100 and 120 pass
  // (120 <= 125), 100 and 130 do not.
  return one_sign && std::abs(a) <= factor * std::abs(b) && std::abs(b) <= factor * std::abs(a);
}

bool approximately_equal_int(i32 a, i32 b, f64 factor) { return approximately_equal_double(a, b, factor); }

void QSort(i32 n, i32 (*compare)(i32, i32, void*), void (*swap)(i32, i32, void*), void* data) {
  if (n < 2) return;
  // order[k] is the item that belongs in place k. A plain merge, because it ends on any comparator, also on one that is
  // no strict order.
  const std::size_t count = static_cast<std::size_t>(n);
  // The merge moves numbers only. Items stay where they are until the last comparison is done, so
  // `compare` may be given their first places throughout.
  std::vector<i32> order(count), merged(count);
  std::iota(order.begin(), order.end(), 0);
  for (std::size_t run = 1; run < count; run *= 2) {
    for (std::size_t begin = 0; begin < count; begin += 2 * run) {
      const std::size_t middle = std::min(begin + run, count), end = std::min(middle + run, count);
      std::size_t a = begin, b = middle;
      for (std::size_t out = begin; out < end; ++out) {
        // The right run goes first only if it is strictly less, so equal items keep their order.
        const bool take_b = a == middle || (b < end && compare(order[b], order[a], data) < 0);
        merged[out] = order[take_b ? b++ : a++];
      }
    }
    order.swap(merged);
  }
  // Each cycle of the permutation: swapping along it puts one item in its place a step.
  for (i32 start = 0; start < n; ++start) {
    i32 place = start;
    // For order 2, 0, 1 it swaps places 0 and 2, then 2 and 1, and stops because order[1] is the
    // start. Finished places point to themselves, so a later start does not walk the cycle again.
    while (order[place] != start) {
      const i32 next = order[place];
      swap(place, next, data);
      order[place] = place;
      place = next;
    }
    order[place] = place;
  }
}

void HISTOGRAM::set_min_max(i32 lo, i32 hi) {
  lo_ = lo;
  total_ = 0;
  // Widened before the subtraction, which could overflow in 32 bits. -3 to 4 gives 8 bins, and a
  // value lies in bin value - lo_.
  bins_.assign(hi < lo ? 0 : static_cast<std::size_t>(static_cast<i64>(hi) - lo + 1), 0);
}

void HISTOGRAM::clear() {
  lo_ = 0;
  total_ = 0;
  bins_.clear();
}

i32 HISTOGRAM::total_count() const { return saturated(total_); }

i32 HISTOGRAM::count(i32 value) const { return count(value, value); }

std::span<const i64> HISTOGRAM::window(i32& from, i32 to) const {
  const i64 begin = std::max<i64>(from, lo_), end = std::min<i64>(to, hi());
  if (begin > end) return {};
  // Tells the caller which value the first bin stands for: with bins for 10..20, a window 5..12
  // sets `from` to 10 and has three bins. An empty window leaves it as it was.
  from = static_cast<i32>(begin);
  return std::span(bins_).subspan(static_cast<std::size_t>(begin - lo_), static_cast<std::size_t>(end - begin + 1));
}

i32 HISTOGRAM::count(i32 from, i32 to) const {
  const auto bins = window(from, to);
  return saturated(std::accumulate(bins.begin(), bins.end(), i64{0}));
}

f64 HISTOGRAM::nth_item(f64 rank) const {
  if (total_ <= 0) return lo_;
  // Ranks count from 0 and may lie between two samples. For 10, 10, 12, 12 rank 1.5 finds value 10
  // below and 12 above, and answers 11.
  rank = std::clamp(rank, 0.0, static_cast<f64>(total_ - 1));
  const i64 below = static_cast<i64>(rank);
  const f64 fraction = rank - static_cast<f64>(below);

  std::size_t bin = 0;
  i64 passed = bins_[0];  // samples up to and with `bin`
  while (passed <= below && bin + 1 < bins_.size()) passed += bins_[++bin];
  const f64 value = static_cast<f64>(lo_) + static_cast<f64>(bin);
  if (fraction == 0 || passed > below + 1) return value;

  std::size_t next = bin;
  while (passed <= below + 1 && next + 1 < bins_.size()) passed += bins_[++next];
  return value + fraction * static_cast<f64>(next - bin);
}

i32 HISTOGRAM::mode() const { return next_mode({}).value_or(lo_); }

i32 HISTOGRAM::modian() const {
  if (total_ <= 0) return lo_;
  const i64 greatest = *std::max_element(bins_.begin(), bins_.end());
  // Of several bins with the greatest count the middle one is taken, the lower of two. Counts 1,
  // 5, 5, 2, 5 give rank 1 and so bin 2.
  auto rank = (std::count(bins_.begin(), bins_.end(), greatest) - 1) / 2;
  std::size_t bin = 0;
  while (bins_[bin] != greatest || rank-- > 0) ++bin;
  return lo_ + static_cast<i32>(bin);
}

// Handing each answer back goes through the values by falling count: counts 3, 5, 0, 5 from value
// 0 on give 1, 3, 0 and then nothing.
std::optional<i32> HISTOGRAM::next_mode(std::optional<i32> previous) const {
  // The place of the previous value in the order "falling count, rising value"; the answer is the next one behind it.
  const std::size_t before = previous ? static_cast<std::size_t>(static_cast<i64>(*previous) - lo_) : 0;
  if (previous && (*previous < lo_ || before >= bins_.size())) return {};
  const auto follows_previous = [&](std::size_t bin) {
    return !previous || bins_[bin] < bins_[before] || (bins_[bin] == bins_[before] && bin > before);
  };
  std::optional<std::size_t> best;
  for (std::size_t bin = 0; bin < bins_.size(); ++bin)
    if (bins_[bin] > 0 && follows_previous(bin) && (!best || bins_[bin] > bins_[*best])) best = bin;
  if (!best) return {};
  return lo_ + static_cast<i32>(*best);
}

f64 HISTOGRAM::mean(i32 from, i32 to) const {
  const auto bins = window(from, to);
  // `value` must be set after window, which may have moved `from`.
  f64 n = 0, sum = 0, value = from;
  for (const i64 count : bins) {
    n += static_cast<f64>(count);
    sum += value++ * static_cast<f64>(count);
  }
  return n > 0 ? sum / n : 0;
}

f64 HISTOGRAM::sd(i32 from, i32 to) const {
  const f64 centre = mean(from, to);
  const auto bins = window(from, to);
  f64 n = 0, squares = 0, value = from;
  for (const i64 count : bins) {
    n += static_cast<f64>(count);
    squares += (value - centre) * (value - centre) * static_cast<f64>(count);
    ++value;
  }
  return n > 1 ? std::sqrt(squares / (n - 1)) : 0;
}

void STAT_1D::add(f64 value, f64 weight) {
  n_ += weight;
  sum_ += weight * value;
  squares_ += weight * value * value;
}

f64 STAT_1D::mean() const { return n_ > 0 ? sum_ / n_ : 0; }

f64 STAT_1D::sd() const {
  if (n_ < 2) return 0;
  // Rounding can push the difference just below 0, and its root would not be a number. For 2, 4, 6
  // it is 56 - 144 / 3 = 8, so the answer is 2.
  return std::sqrt(std::max(0.0, (squares_ - sum_ * sum_ / n_) / (n_ - 1)));
}

void LINLSQ::add(f64 x, f64 y, f64 weight) {
  n_ += weight;
  x_ += weight * x;
  y_ += weight * y;
  xx_ += weight * x * x;
  xy_ += weight * x * y;
  yy_ += weight * y * y;
}

f64 LINLSQ::m() const {
  if (n_ <= 0) return 0;
  // What is left of the spread by rounding alone is no spread.
  constexpr f64 ROUNDING = 1e-14;
  const f64 spread = xx_ - x_ * x_ / n_;
  // Points with one x have no slope and give 0. For (0,1), (1,3), (2,5) the spread is 5 - 9 / 3 =
  // 2 and the slope (13 - 9) / 2 = 2.
  return spread > ROUNDING * xx_ ? (xy_ - x_ * y_ / n_) / spread : 0;
}

// Fits the height for the slope handed in, which need not be that of m().
f64 LINLSQ::c(f64 slope) const { return n_ > 0 ? (y_ - slope * x_) / n_ : 0; }

f64 LINLSQ::rms(f64 m, f64 c) const {
  if (n_ <= 0) return 0;
  // The sum of (y - m * x - c) squared, multiplied out so that the stored sums suffice.
  const f64 squares = yy_ + m * m * xx_ + n_ * c * c + 2 * (m * c * x_ - m * xy_ - c * y_);
  return std::sqrt(std::max(0.0, squares / n_));
}

template <class T>
T TRIMMED_MEAN<T>::Get(i32 low_percent, i32 low_count, i32 high_percent, i32 high_count) const {
  const i64 n = static_cast<i64>(samples_.size());
  if (n == 0) return 0;
  const auto dropped = [n](i32 percent, i32 least) {
    // The count is a least number to drop, but no more than a quarter of n - 1: for 10 percent and
    // 3, twenty samples lose 3 and five samples lose 1.
    return std::max<i64>(n * percent / 100, std::min<i64>(least, (n - 1) / 4));
  };
  const i64 low = std::clamp<i64>(dropped(low_percent, low_count), 0, n - 1);
  // Leaves at least one sample, so the division below has no zero divisor.
  const i64 high = std::clamp<i64>(dropped(high_percent, high_count), 0, n - 1 - low);

  std::vector<T> sorted = samples_;
  std::sort(sorted.begin(), sorted.end());
  const f64 mean = std::accumulate(sorted.begin() + low, sorted.end() - high, 0.0) / static_cast<f64>(n - low - high);
  if constexpr (std::is_integral_v<T>)
    return static_cast<T>(std::round(mean));
  else
    return static_cast<T>(mean);
}

// The body of Get is in this file, so a further sample type needs its own line here.
template class TRIMMED_MEAN<i32>;
template class TRIMMED_MEAN<f32>;

}  // namespace zenk
