#include "Engine/words/fonts/stroke_grid.h"

#include <algorithm>

namespace zenk {

namespace {

constexpr i32 CELL_PIXELS = 150, ENOUGH_WORDS = 3;

}  // namespace

STROKE_GRID::STROKE_GRID(std::span<POLY_REGN* const> regions) {
  for (const POLY_REGN* region : regions) {
    columns_ = std::max(columns_, region->box.x1 / CELL_PIXELS + 1);
    rows_ = std::max(rows_, region->box.y1 / CELL_PIXELS + 1);
  }
  cells_.resize(static_cast<std::size_t>(columns_) * static_cast<std::size_t>(rows_));
}

STROKE_GRID::CELL& STROKE_GRID::lookup(i32 x, i32 y) {
  const i32 column = std::clamp(x / CELL_PIXELS, 0, columns_ - 1), row = std::clamp(y / CELL_PIXELS, 0, rows_ - 1);
  CELL& cell = at(column, row);
  if (cell.count >= ENOUGH_WORDS) return cell;

  f32 sum = static_cast<f32>(cell.count) * cell.mean;
  i32 words = cell.count;
  const auto take = [&](i32 c, i32 r) {
    if (c < 0 || r < 0 || c >= columns_ || r >= rows_) return;
    sum += static_cast<f32>(at(c, r).count) * at(c, r).mean;
    words += at(c, r).count;
  };
  const i32 reach = std::max({rows_ - row, row, column, columns_ - column});
  for (i32 ring = 1; ring < reach && words < ENOUGH_WORDS; ++ring) {
    for (i32 c = column - ring; c <= column + ring; ++c) take(c, row - ring), take(c, row + ring);
    for (i32 r = row - ring + 1; r < row + ring; ++r) take(column - ring, r), take(column + ring, r);
  }
  cell.mean = words > 0 ? sum / static_cast<f32>(words) : 0.0f;
  if (words >= ENOUGH_WORDS) cell.count = std::max(cell.count, 1);
  return cell;
}

}  // namespace zenk
