// Measures text sizes from the heights of letters above their baseline.
//
// Most text shows two heights: that of an "x", and that of capitals and letters like "b". Where the readings of letters
// say which is which, their heights count most; else the two must be told by how often they occur and how far they are
// apart.
#pragma once

#include <optional>

#include "Engine/blocking/records/text_size.h"
#include "host/base/statistics.h"
#include "host/base/types.h"

namespace zenk {

// A capital is at least, and at most, so many times as tall as an "x".
inline constexpr f64 LEAST_CAP_RATIO = 1.19, MOST_CAP_RATIO = 1.8;

// The height that occurs most often among those that capitals may have beside an "x" of that height.
std::optional<i32> cap_height_above(const HISTOGRAM& heights, f64 x);

struct HEIGHT_HISTOGRAMS {
  HISTOGRAM gaps;         // between neighbours
  HISTOGRAM cap_heights;  // of letters that are known to reach the cap line,
  HISTOGRAM x_heights;    // and the x-line
  HISTOGRAM depths;       // below the baseline
  HISTOGRAM heights;      // of all letters

  void set_range(i32 widest_gap, i32 tallest);
};

// Measures x-height, cap height and descenders. The size's x mean is what an "x" is expected to be; 0 unknown.
void estimate_text_size(const HEIGHT_HISTOGRAMS& heights, XheightRecord& size);
// The same with the spaces between letters.
void measure_text_size(const HEIGHT_HISTOGRAMS& heights, XheightRecord& size);

}  // namespace zenk
