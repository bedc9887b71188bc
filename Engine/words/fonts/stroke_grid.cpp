/*
 * Keeps a running mean of stroke drift for each square cell of the page. The grid is built to
 * cover all regions, lookups lend a thin cell the experience of the cells around it, and updates
 * add one word at a time. The cell reference from a lookup can be handed to the update, and stays
 * valid while the vector is not resized.
 */
#include "Engine/words/fonts/stroke_grid.h"

#include <algorithm>

#include "Engine/words/fonts/font_scores.h"

namespace zenk {

namespace {

constexpr i32 CELL_PIXELS = 150, ENOUGH_WORDS = 3;

}  // namespace

STROKE_GRID fontmgr_grid_build(std::span<POLY_REGN* const> regions) {
  STROKE_GRID grid;
  for (const POLY_REGN* region : regions) {
    // An edge at 449 gives 2 + 1 = 3 columns, one at 450 gives 4.
    grid.columns = std::max(grid.columns, region->box.x1 / CELL_PIXELS + 1);
    grid.rows = std::max(grid.rows, region->box.y1 / CELL_PIXELS + 1);
  }
  grid.cells.resize(static_cast<std::size_t>(grid.columns) * static_cast<std::size_t>(grid.rows));
  return grid;
}

STROKE_CELL& fontmgr_grid_lookup(STROKE_GRID& grid, i32 x, i32 y) {
  // Points off the grid fall into its edge cells.
  const i32 column = std::clamp(x / CELL_PIXELS, 0, grid.columns - 1),
            row = std::clamp(y / CELL_PIXELS, 0, grid.rows - 1);
  const auto at = [&](i32 c, i32 r) -> STROKE_CELL& { return grid.cells[r * grid.columns + c]; };
  STROKE_CELL& cell = at(column, row);
  if (cell.count >= ENOUGH_WORDS) return cell;

  f32 sum = static_cast<f32>(cell.count) * cell.mean;
  i32 words = cell.count;
  const auto take = [&](i32 c, i32 r) {
    if (c < 0 || r < 0 || c >= grid.columns || r >= grid.rows) return;
    sum += static_cast<f32>(at(c, r).count) * at(c, r).mean;
    words += at(c, r).count;
  };
  const i32 reach = std::max({grid.rows - row, row, column, grid.columns - column});
  for (i32 ring = 1; ring < reach && words < ENOUGH_WORDS; ++ring) {
    // The rows include the corners and the columns below leave them out, so no cell counts twice:
    // ring 1 takes 6 cells, then 2.
    for (i32 c = column - ring; c <= column + ring; ++c) take(c, row - ring), take(c, row + ring);
    for (i32 r = row - ring + 1; r < row + ring; ++r) take(column - ring, r), take(column + ring, r);
  }
  // Weighted by words: one word at 0.2 and two nearby at 0.5 give 1.2 / 3 = 0.4.
  cell.mean = words > 0 ? sum / static_cast<f32>(words) : 0.0f;
  // An empty cell's borrowed mean gets the weight of one word, so the next update blends with it
  // and does not replace it.
  if (words >= ENOUGH_WORDS) cell.count = std::max(cell.count, 1);
  return cell;
}

void fontmgr_grid_update(const FONT_WORD& word, const FONTSTAT& font, STROKE_CELL& cell) {
  const BOLDNESS_VOTES votes = fontmgr_class_boldness_votes(word, font, cell.mean);
  if (votes.agree == 0) return;
  // The old count must be used before it grows: two words at 0.3 and a new drift of 0.6 give 0.4.
  cell.mean = (static_cast<f32>(cell.count) * cell.mean + votes.drift) / static_cast<f32>(cell.count + 1);
  ++cell.count;
}

}  // namespace zenk
