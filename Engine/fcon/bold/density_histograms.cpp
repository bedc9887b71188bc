/*
 * Finds where a histogram parts into a lower and an upper population. `SPLITTER` first trims lone
 * strays and looks for the widest gap, then turns to peaks if the gap does not serve and the
 * sample is large enough. Its steps share the trimmed range, the total and the outer peaks, so
 * their order matters. The two functions at the end work on plain spans and ignore bin 0.
 */
#include "Engine/fcon/bold/density_histograms.h"

#include <algorithm>
#include <numeric>

namespace zenk {
namespace {

class SPLITTER {
 public:
  explicit SPLITTER(const PERCENT_BINS& bins) : bins_(bins) {}

  DENSITY_SPLIT run(i32 least_gap, bool of_capital) {
    // An empty histogram, or one that held only a stray, keeps the default range of 0 to 101, by
    // which callers can recognise it.
    if (!find_ends()) return split_;
    split_.lowest = lo_, split_.highest = hi_;
    if (hi_ - lo_ < 3) return split_;
    total_ = sum(lo_, hi_);
    find_gap();
    if (split_.gap_width >= least_gap) {
      const i32 below = sum(lo_, split_.gap_end);
      // Of 50 capitals, 8 below the gap suffice if it is at least 7 wide; otherwise 11 are needed.
      // A refused gap stays in `gap_end` and `gap_width`, which callers may still read.
      if ((of_capital && below >= total_ / 6 && split_.gap_width > 6) || below > total_ / 5) {
        split_.at = split_.gap_end;
        return split_;
      }
    }
    constexpr i32 ENOUGH_FOR_PEAKS = 40;
    // `split_halves` reads the outer peaks that `split_at_valley` has set, so it cannot run first.
    if (total_ >= ENOUGH_FOR_PEAKS && !split_at_valley()) split_halves();
    return split_;
  }

 private:
  i32 sum(i32 from, i32 to) const { return std::accumulate(bins_.begin() + from, bins_.begin() + to + 1, 0); }
  bool is_empty(i32 from, i32 to) const { return from >= 0 && to < std::ssize(bins_) && sum(from, to) == 0; }

  // Without a single letter far off, which was measured wrong.
  bool find_ends() {
    const i32 end = static_cast<i32>(bins_.size());
    lo_ = 0, hi_ = end - 1;
    while (lo_ < end && !bins_[lo_]) ++lo_;
    while (hi_ >= 0 && !bins_[hi_]) --hi_;
    if (lo_ > hi_) return false;
    // One letter in bin 12 with 13 to 15 empty is dropped, and the range starts at the next filled
    // bin. Only one stray goes at each end.
    if (bins_[lo_] == 1 && lo_ < 30 && is_empty(lo_ + 1, lo_ + 3)) do
        ++lo_;
      while (lo_ < end && !bins_[lo_]);
    if (hi_ >= 0 && bins_[hi_] == 1 && hi_ > 60 && is_empty(hi_ - 3, hi_ - 1)) do
        --hi_;
      while (hi_ >= 0 && !bins_[hi_]);
    return lo_ <= hi_;
  }

  void find_gap() {
    for (i32 i = lo_, empty = 0; i <= hi_; ++i) {
      if (!bins_[i]) {
        ++empty;
      } else {
        // The width is the distance between the filled bins: with 40 and 46 filled and nothing
        // between, it is 6 and the gap ends at 45. Of equal gaps the highest wins.
        if (empty && empty + 1 >= split_.gap_width) split_.gap_width = empty + 1, split_.gap_end = i - 1;
        empty = 0;
      }
    }
  }

  void split_here(i32 at, i32 width) { split_.at = split_.gap_end = at, split_.gap_width = width; }
  i32 around(i32 peak) const {
    return sum(std::max(peak - 3, 0), std::min<i32>(peak + 3, static_cast<i32>(bins_.size()) - 1));
  }
  bool leaves_enough_below(i32 at) const { return at > 39 && sum(lo_, at) > total_ / 5; }

  // Two outer peaks that hold nearly all, with next to nothing between them.
  bool split_at_valley() {
    const auto climb = [&](i32 from, i32 step) {
      const auto inside = [&](i32 i) { return i >= lo_ && i <= hi_; };
      i32 peak = from;
      while (inside(peak + step) && bins_[peak + step] >= bins_[peak]) peak += step;
      // Looks past a small dent: for counts 2, 5, 4, 6 the climb stops at 5, but the 6 two bins on
      // is taken.
      for (i32 i = 1; i <= 3 && inside(peak + i * step); ++i)
        if (bins_[peak + i * step] > bins_[peak]) return peak + i * step;
      return peak;
    };
    left_ = climb(lo_, 1), right_ = climb(hi_, -1);
    if (right_ - left_ <= 7 || (around(left_) + around(right_)) * 4 <= total_ * 3) return false;
    const i32 valley =
        static_cast<i32>(std::min_element(bins_.begin() + left_ + 1, bins_.begin() + right_) - bins_.begin());
    if (bins_[valley] >= 2 || !leaves_enough_below(valley)) return false;
    split_here(valley, right_ - left_);
    return true;
  }

  // The highest peaks of the lower and the upper half, in samples of whole pages.
  void split_halves() {
    constexpr i32 MANY = 151;
    if (total_ < MANY || right_ - left_ < 16 || left_ > 49 || right_ < 51) return;
    const i32 half = (hi_ - lo_) / 2;
    const auto begin = bins_.begin();
    const i32 left = static_cast<i32>(std::max_element(begin + lo_, begin + lo_ + half + 1) - begin);
    i32 right = hi_;
    for (i32 i = hi_; i >= hi_ - half; --i)
      if (bins_[i] > bins_[right]) right = i;
    // For a range of 30 to 71 the half is 20, so this is bin 50, just before the upper half. The
    // walk below may replace it, but only an empty bin is accepted in the end.
    i32 at = hi_ - half - 1;
    if (right - left > 6 && (around(left) + around(right)) * 4 > total_ * 3) {
      at = right;
      while (at > hi_ - half && bins_[at]) --at;
    }
    if (at >= 0 && !bins_[at] && leaves_enough_below(at)) split_here(at, right - left);
  }

  const PERCENT_BINS& bins_;
  DENSITY_SPLIT split_;
  i32 lo_ = 0, hi_ = 0, total_ = 0;
  i32 left_ = 0, right_ = 0;  // the outer peaks
};

}  // namespace

DENSITY_SPLIT histogram_split(const PERCENT_BINS& bins, i32 least_gap, bool of_capital) {
  return SPLITTER(bins).run(least_gap, of_capital);
}

i32 histogram_valley(std::span<const i32> bins) {
  const i32 last = static_cast<i32>(bins.size()) - 1;
  if (last < 3) return -1;
  i32 left = 1, right = last;
  i32 left_sum = bins[left], right_sum = bins[right];
  while (left < last && bins[left + 1] >= bins[left]) left_sum += bins[++left];
  while (right > 1 && bins[right - 1] >= bins[right]) right_sum += bins[--right];
  if (right - left < 3) return -1;
  i32 valley = left;
  while (valley < right && bins[valley + 1] <= bins[valley]) ++valley;
  // With 10, 30, 5, 1, 8, 25, 5 in bins 1 to 7, the climbs sum to 40 and 30, so a tenth is 7. Both
  // peaks exceed 1 + 7, and 1 is below 40 / 10: the valley is bin 4.
  const i32 tenth = (left_sum + right_sum) / 10;
  const bool is_deep = bins[left] > bins[valley] + tenth && bins[right] > bins[valley] + tenth &&
                       (bins[valley] < left_sum / 10 || bins[valley] < right_sum / 10);
  return valley > left && valley < right && is_deep ? valley : -1;
}

// With nothing filled from bin 1 on, the answer is 1.
i32 histogram_mode(std::span<const i32> bins) {
  return static_cast<i32>(std::max_element(bins.begin() + 1, bins.end()) - bins.begin());
}

}  // namespace zenk
