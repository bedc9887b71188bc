// Two populations in a histogram: regular and bold letters.
#pragma once

#include <array>
#include <span>

#include "host/base/types.h"

namespace zenk {

using PERCENT_BINS = std::array<i32, 101>;

struct DENSITY_SPLIT {
  i32 at = -1;                       // the last bin of the lower population; -1: there is one population
  i32 lowest = 0, highest = 101;     // filled bins, but for single strays; as here when there is none
  i32 gap_end = -1, gap_width = -1;  // the widest gap between filled bins
};
// A gap parts them when it is `least_gap` wide and leaves enough on both sides; large samples may also have a valley.
DENSITY_SPLIT histogram_split(const PERCENT_BINS& bins, i32 least_gap, bool of_capital);

// The valley between the outer peaks, -1 when there is none.
i32 histogram_valley(std::span<const i32> bins);

// The first of the fullest bins, from bin 1 on.
i32 histogram_mode(std::span<const i32> bins);

}  // namespace zenk
