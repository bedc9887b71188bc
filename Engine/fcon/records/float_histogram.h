// Shares of measures that are no whole numbers, and where they part into two classes.
#pragma once

#include <span>
#include <vector>

#include "host/base/types.h"

namespace zenk {

class FLOAT_HISTOGRAM {
 public:
  explicit FLOAT_HISTOGRAM(i32 cells) : cells_(static_cast<std::size_t>(cells)) {}

  // The first samples set the range, but for a few at its ends. False: too few for that.
  bool fhist_add(std::span<const f32> samples);
  // The value that a share of the samples lies below.
  f32 fhist_quantile(f32 share) const;

  struct THRESHOLD {
    f32 value = 0;
    f32 contrast = 0;  // how much better the best cut parts the samples than the worst
    bool has_two_classes = false;
  };
  // The cut that leaves each class closest to its own middle, and farthest from the other's.
  THRESHOLD fhist_threshold() const;

 private:
  void fhist_range(std::span<const f32> samples);
  f32 step() const { return (upper_ - lower_) / static_cast<f32>(cells_.size() - 1); }

  std::vector<f32> cells_;  // shares, together 1
  f32 lower_ = 0, upper_ = 0;
  i64 count_ = 0;
};

}  // namespace zenk
