// What printing, copying and scanning do to letters: from ink as it was drawn to black and white pixels.
#pragma once

#include <vector>

#include "drawn/dice.h"

namespace zenk::drawn {

struct GreyStrip {
  i32 width = 0, height = 0;
  std::vector<f32> ink;  // row by row, 0 paper to 1 full ink

  f32* row(i32 y) { return ink.data() + static_cast<size_t>(y) * static_cast<size_t>(width); }
  const f32* row(i32 y) const { return ink.data() + static_cast<size_t>(y) * static_cast<size_t>(width); }
};

constexpr f64 USUALLY_WORN = 0.05;  // share of print from worn type, and of print with too much ink

// Black pixels (1) of a strip of letters with so many pixels to the em. A coarse scan has half the resolution and is
// enlarged again, as loading does; width and height must then be even.
std::vector<u8> scanned(GreyStrip strip, f64 em, bool coarse, Dice& dice, f64 worn = USUALLY_WORN);
// The same without damage.
std::vector<u8> printed(const GreyStrip& strip);

}  // namespace zenk::drawn
