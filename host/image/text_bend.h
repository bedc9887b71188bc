// How the lines of text on an image bend, and the image with straight lines.
//
// Paper rises towards the spine of a book and curls when it was rolled; a camera held askew makes lines run apart.
// Lines then lean differently from place to place, and no turn sets them all straight.
#pragma once

#include <algorithm>
#include <array>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

struct Pix;

namespace zenk {

struct TEXT_BEND {
  std::vector<f32> sinks;   // for each column: how far lines lie below their place, in the middle row, in pixels
  std::vector<f32> growth;  // what that grows by with each row further down
  i32 top = 0, bottom = 0;  // rows where lines were seen: beyond them nothing grows

  bool empty() const { return sinks.empty(); }
  f32 sink_at(i32 x, i32 y) const {
    if (empty()) return 0;
    const std::size_t column = static_cast<std::size_t>(std::clamp(x, 0, static_cast<i32>(sinks.size()) - 1));
    return sinks[column] + growth[column] * rows_from_middle(y);
  }
  f32 rows_from_middle(i32 y) const {
    return static_cast<f32>(std::clamp(y, top, bottom)) - static_cast<f32>(top + bottom) / 2;
  }
  f32 largest_sink() const;  // either way
};

// That of a page which was set straight, and how points of the scan got to the image that had it.
struct PAGE_BEND {
  TEXT_BEND lines;
  std::array<f64, 9> transform;
};

// Moves the pixels up or down by whole ones, so that 1-bit letters keep their edges. The bend is that of the image
// without a margin. Null without memory.
struct Pix* straightened_lines(struct Pix* image, I2COORD margin, const TEXT_BEND& bend);

}  // namespace zenk
