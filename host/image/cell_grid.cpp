#include "host/image/cell_grid.h"

#include <algorithm>
#include <cstdlib>

#include "host/image/image.h"

namespace zenk {

bool get_normalized_buffer(const PIXELS& glyph, CELL_GRID& grid) {
  constexpr i32 SIDE = CELL_GRID::SIDE;
  grid = {};
  if (glyph.empty() || glyph.bits_per_pixel() != 1) return false;
  // In 1/12 of a pixel both ways a cell is as large as the glyph in pixels, and so no pixel is cut but at whole
  // numbers.
  const i32 width = glyph.x_size(), height = glyph.y_size();
  std::array<std::array<i64, SIDE>, SIDE> ink{};
  bool any = false;
  // Calls `add` with each cell that the pixel reaches into, and how far.
  const auto for_cells = [](i32 pixel, i32 size, auto add) {
    const i32 from = pixel * SIDE, to = from + SIDE;
    for (i32 cell = from / size; cell < SIDE && cell * size < to; ++cell)
      add(static_cast<std::size_t>(cell), std::min(to, (cell + 1) * size) - std::max(from, cell * size));
  };
  for (i32 y = 0; y < height; ++y)
    for (i32 x = 0; x < width; ++x) {
      if (!(*glyph.image_data(x, y) >> (7 - x % 8) & 1)) continue;
      any = true;
      for_cells(y, height, [&](std::size_t row, i32 high) {
        for_cells(x, width, [&](std::size_t column, i32 wide) { ink[row][column] += i64{high} * wide; });
      });
    }
  if (!any) return false;
  for (std::size_t row = 0; row < SIDE; ++row)
    for (std::size_t column = 0; column < SIDE; ++column)
      grid.rows[row][column] = 2 * ink[row][column] >= i64{width} * height;
  grid.width = static_cast<u16>(width), grid.height = static_cast<u16>(height);
  return true;
}

i32 aspect_of(i32 width, i32 height) { return height > 0 ? std::min(255, width * 128 / height) / 16 : 0; }

i32 get_normalized_buffer_distance(const CELL_GRID& a, const CELL_GRID& b, i32 deviation) {
  i32 distance = 0;
  for (std::size_t row = 0; row < CELL_GRID::SIDE; ++row)
    for (std::size_t column = 0; column < CELL_GRID::SIDE; ++column)
      distance += a.rows[row][column] != b.rows[row][column];
  const i32 difference = std::abs(aspect_of(a.width, a.height) - aspect_of(b.width, b.height));
  return difference <= deviation ? distance : -std::max(distance, 1);
}

}  // namespace zenk
