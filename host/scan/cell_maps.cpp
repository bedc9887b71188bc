/*
 * Filters 8-bit maps, mostly in place. The darkest and the mean of nine cells go through
 * replace_rows, which shows a filter the old contents of three rows while the middle one is
 * overwritten; the filter combines each column first, then three columns side by side. Brightness
 * spreads in sweeps instead, along each row and back, then down and up the rows, each sweep
 * building on the one before.
 */
#include "host/scan/cell_maps.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>
#include <vector>

#include "host/base/wide_code.h"

namespace zenk {
namespace {

// The rows above, at and below a cell.
struct THREE_ROWS {
  const u8 *above, *row, *below;
};

// `columns` has room for a row and a cell on each side.
ZENK_WIDE void find_darkest(const THREE_ROWS& rows, i32 width, u8* __restrict columns, u8* __restrict out) {
  const u8 *above = rows.above, *row = rows.row, *below = rows.below;
  for (i32 x = 0; x < width; ++x) {
    const u8 outer = above[x] < below[x] ? above[x] : below[x];
    columns[x + 1] = outer < row[x] ? outer : row[x];
  }
  columns[0] = columns[1], columns[width + 1] = columns[width];
  for (i32 x = 0; x < width; ++x) {
    const u8 outer = columns[x] < columns[x + 2] ? columns[x] : columns[x + 2];
    out[x] = outer < columns[x + 1] ? outer : columns[x + 1];
  }
}

ZENK_WIDE void find_mean(const THREE_ROWS& rows, i32 width, u16* __restrict columns, u8* __restrict out) {
  constexpr u32 CELLS = 9;
  const u8 *above = rows.above, *row = rows.row, *below = rows.below;
  for (i32 x = 0; x < width; ++x) columns[x + 1] = static_cast<u16>(above[x] + row[x] + below[x]);
  columns[0] = columns[1], columns[width + 1] = columns[width];
  // Half the divisor is added to round to the nearest grey: a sum of 40 gives 44 / 9 = 4, and 41
  // gives 45 / 9 = 5.
  for (i32 x = 0; x < width; ++x)
    out[x] = static_cast<u8>((static_cast<u32>(columns[x] + columns[x + 1] + columns[x + 2]) + CELLS / 2) / CELLS);
}

// Calls find(rows, out) for each row of the map, which gets what is written there. Beyond its edges cells repeat.
template <class FIND>
void replace_rows(CImage& map, FIND find) {
  const std::size_t width = static_cast<std::size_t>(map.width);
  std::vector<u8> above(map.row(0), map.row(0) + width), row = above;
  for (i32 y = 0; y < map.height; ++y) {
    // `find` writes over this row of the map, so it reads a copy; the row below is still unchanged
    // and is read in place.
    std::copy_n(map.row(y), width, row.data());
    const u8* const below = y + 1 < map.height ? map.row(y + 1) : row.data();
    find(THREE_ROWS{above.data(), row.data(), below}, map.row(y));
    // The unchanged copy is the next row's `above`; taken from the map, it would feed results back
    // in.
    std::swap(above, row);
  }
}

ZENK_WIDE void spread_fours(const u8* __restrict cells, i32 count, u8* __restrict pixels) {
  for (i32 i = 0; i < count; ++i)
    for (i32 k = 0; k < 4; ++k) pixels[4 * i + k] = cells[i];
}

// What counts of a grey a step further away.
constexpr i32 STEPS_TO_BLACK = 200;
// 255 gives 253, 200 gives 199, and 0 stays. A brighter grey never fades to less than a darker
// one, so a sweep need carry only the greatest.
constexpr i32 faded(i32 grey) { return grey - (grey > 0) - (grey > STEPS_TO_BLACK); }

// Has to fade just as faded() does, or greys would spread differently down than along.
ZENK_WIDE void spread_to_row(const u8* __restrict from, i32 width, u8* __restrict row) {
  for (i32 x = 0; x < width; ++x) {
    const u8 grey = static_cast<u8>(from[x] - (from[x] > 0) - (from[x] > STEPS_TO_BLACK));
    row[x] = row[x] < grey ? grey : row[x];
  }
}

// Each cell waits for the one before it, so several rows go side by side.
template <std::size_t ROWS>
void spread_along(const std::array<u8*, ROWS>& rows, i32 width) {
  std::array<i32, ROWS> grey{};
  const auto step = [&](i32 x) {
    for (std::size_t i = 0; i < ROWS; ++i) {
      grey[i] = std::max<i32>(faded(grey[i]), rows[i][x]);
      rows[i][x] = static_cast<u8>(grey[i]);
    }
  };
  for (i32 x = 0; x < width; ++x) step(x);
  for (i32 x = width - 1; x >= 0; --x) step(x);
}

ZENK_WIDE void pick_darker(const u8* __restrict from, i32 width, u8* __restrict row) {
  for (i32 x = 0; x < width; ++x) row[x] = from[x] < row[x] ? from[x] : row[x];
}

}  // namespace

void take_darkest_around(CImage& map) {
  std::vector<u8> columns(static_cast<std::size_t>(map.width) + 2);
  replace_rows(map, [&](const THREE_ROWS& rows, u8* out) { find_darkest(rows, map.width, columns.data(), out); });
}

void take_mean_around(CImage& map) {
  std::vector<u16> columns(static_cast<std::size_t>(map.width) + 2);
  replace_rows(map, [&](const THREE_ROWS& rows, u8* out) { find_mean(rows, map.width, columns.data(), out); });
}

void take_brightest_around(CImage& map) {
  constexpr i32 ROWS = 4;
  i32 y = 0;
  for (; y + ROWS <= map.height; y += ROWS)
    spread_along<ROWS>({map.row(y), map.row(y + 1), map.row(y + 2), map.row(y + 3)}, map.width);
  for (; y < map.height; ++y) spread_along<1>({map.row(y)}, map.width);
  // Each row must be finished before the next takes from it. A lone 255 reaches the cell two to
  // the right and one down in three steps, as 249.
  for (y = 1; y < map.height; ++y) spread_to_row(map.row(y - 1), map.width, map.row(y));
  for (y = map.height - 2; y >= 0; --y) spread_to_row(map.row(y + 1), map.width, map.row(y));
}

void take_darker(CImage& map, const CImage& other) {
  for (i32 y = 0; y < map.height; ++y) pick_darker(other.row(y), map.width, map.row(y));
}

// `size` may be at most LARGEST_CELL, or pixels between cells stay unwritten. With a size of 6 the
// first cell fills pixels 0 to 15 and the second 6 to 21; the last runs over into the spare room.
void spread_cells(const u8* cells, i32 count, i32 size, u8* pixels) {
  if (size == 4) return spread_fours(cells, count, pixels);  // as most pages have
  // Each cell writes as much as the largest one has; the next ones set right what is too much.
  for (i32 i = 0; i < count; ++i, pixels += size) std::memset(pixels, cells[i], LARGEST_CELL);
}

// `out` is set only at the end, so it keeps its old image on failure.
bool halve_to_brightest(const CImage& map, CImage& out) {
  CImage half;
  if (!half.Create(map.width / 2, map.height / 2, 8)) return false;
  for (i32 y = 0; y < half.height; ++y) {
    const u8 *upper = map.row(2 * y), *lower = map.row(2 * y + 1);
    u8* const row = half.row(y);
    for (i32 x = 0; x < half.width; ++x)
      row[x] = std::max(std::max(upper[2 * x], upper[2 * x + 1]), std::max(lower[2 * x], lower[2 * x + 1]));
  }
  out = std::move(half);
  return true;
}

}  // namespace zenk
