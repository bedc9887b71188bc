// A glyph on 12 x 12 cells, whatever its size, and how far two such grids lie apart.
#pragma once

#include <array>

#include "host/base/types.h"

namespace zenk {

class PIXELS;

struct CELL_GRID {
  static constexpr i32 SIDE = 12;
  std::array<std::array<bool, SIDE>, SIDE> rows{};  // set where half of the cell's area is ink
  u16 width = 0, height = 0;                        // of the glyph
};

// False, with an empty grid, for an image without ink.
bool get_normalized_buffer(const PIXELS& glyph, CELL_GRID& grid);

// Width by height in 1/8, at most 15; 0 for a glyph without height.
i32 aspect_of(i32 width, i32 height);
// How many cells differ; as a negative number, at least -1, when the aspects differ by more than `deviation`.
i32 get_normalized_buffer_distance(const CELL_GRID& a, const CELL_GRID& b, i32 deviation);

}  // namespace zenk
