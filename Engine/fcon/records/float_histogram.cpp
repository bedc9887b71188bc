/*
 * Keeps a histogram of fractional measures as shares, so that batches of samples can be added one
 * after another. The first batch that is large enough fixes the range for good, and later samples
 * beyond it fall into the end cells. Quantiles are read from the running sum of shares, and the
 * threshold search uses them as the middles of its two classes.
 */
#include "Engine/fcon/records/float_histogram.h"

#include <algorithm>
#include <limits>

namespace zenk {

void FLOAT_HISTOGRAM::fhist_range(std::span<const f32> samples) {
  constexpr std::size_t MOST = 10;
  // With 20 cells and 100 samples this is 100 / 40 + 1 = 3: the range goes from the third smallest
  // sample to the third largest.
  const std::size_t outside = std::min(MOST, samples.size() / (2 * cells_.size()) + 1);
  std::vector<f32> sorted(samples.begin(), samples.end());
  std::ranges::sort(sorted);
  lower_ = sorted[outside - 1], upper_ = sorted[sorted.size() - outside];
}

bool FLOAT_HISTOGRAM::fhist_add(std::span<const f32> samples) {
  if (!count_) {
    if (samples.size() < cells_.size()) return false;
    fhist_range(samples);
  }
  const i64 count = count_ + std::ssize(samples);
  // Shares become counts again, so that old and new samples weigh the same.
  for (f32& cell : cells_) cell *= static_cast<f32>(count_);
  const f32 last = static_cast<f32>(cells_.size() - 1), width = upper_ - lower_;
  for (const f32 sample : samples) {
    // The nearest cell is taken, so cell k is centred at lower_ + k * step(). Without any width
    // all samples go to cell 0.
    const f32 cell = width > 0 ? (sample - lower_) / width * last + 0.5f : 0;
    cells_[static_cast<std::size_t>(std::clamp(cell, 0.0f, last))] += 1;
  }
  for (f32& cell : cells_) cell /= static_cast<f32>(count);
  count_ = count;
  return true;
}

f32 FLOAT_HISTOGRAM::fhist_quantile(f32 share) const {
  share = share < 0 ? 0.0001f : share > 1 ? 0.9999f : share;
  f32 sum = 0;
  for (std::size_t k = 0; k < cells_.size(); ++k) {
    sum += cells_[k];
    // Empty cells are passed over, which also keeps the division below from a zero.
    if (sum >= share && cells_[k] > 0)
      return lower_ + (static_cast<f32>(k) + 0.5f - (sum - share) / cells_[k]) * step();
  }
  return upper_;
}

FLOAT_HISTOGRAM::THRESHOLD FLOAT_HISTOGRAM::fhist_threshold() const {
  if (!(upper_ > lower_)) return {.value = lower_};
  f32 best = std::numeric_limits<f32>::max(), worst = 0, below = 0;
  std::size_t at = 0;
  for (std::size_t cut = 0; cut + 1 < cells_.size(); ++cut) {
    below += cells_[cut];
    // Medians of both sides: with 0.6 of the samples below the cut, they are the quantiles 0.3 and
    // 0.8.
    const f32 low = fhist_quantile(below / 2), high = fhist_quantile((below + 1) / 2);
    f32 to_own = 0, to_other = 0;
    for (std::size_t k = 0; k < cells_.size(); ++k) {
      const f32 value = lower_ + static_cast<f32>(k) * step();
      const f32 from_low = (value - low) * (value - low), from_high = (value - high) * (value - high);
      to_own += cells_[k] * (k <= cut ? from_low : from_high);
      to_other += cells_[k] * (k <= cut ? from_high : from_low);
    }
    const f32 spread = to_other > 0 ? to_own / to_other : std::numeric_limits<f32>::max();
    if (spread < best) best = spread, at = cut;
    worst = std::max(worst, spread);
  }
  // A best cut at either end only splits off an end cell, and does not count as two classes.
  return {.value = lower_ + static_cast<f32>(at) * step(),
          .contrast = best > 0 ? worst / best : 0,
          .has_two_classes = at > 0 && at + 2 < cells_.size()};
}

}  // namespace zenk
