#include "host/scan/pale_print.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <vector>

namespace zenk {
namespace {

constexpr std::size_t STEPS = 64;  // of depth: by how much of the paper's grey a cell is darker
using DEPTHS = std::array<i32, STEPS>;

// The sheet in squares, and how many printed cells of each depth stand in them.
struct AREAS {
  i32 side, columns, rows;  // of a square, in cells; of the sheet, in squares
  std::vector<DEPTHS> depths;

  // `palest` is the least depth of print.
  AREAS(const GREY_CELLS& cells, i32 resolution, f32 palest) {
    constexpr f32 SIDE_INCHES = 0.3f, TO_ROUGHNESS = 4;
    constexpr i32 LEAST_SIDE = 4;
    const i32 width = cells.paper.width, height = cells.paper.height;
    side = std::max(static_cast<i32>(SIDE_INCHES * static_cast<f32>(resolution)) / cells.size, LEAST_SIDE);
    columns = width / side + 1, rows = height / side + 1;
    depths.resize(static_cast<std::size_t>(columns) * static_cast<std::size_t>(rows));
    const f32 least = std::max(palest, TO_ROUGHNESS * cells.roughness);
    const auto depth_of = [](i32 paper, i32 darkest) {
      return 1 - static_cast<f32>(darkest) / std::max(static_cast<f32>(paper), 1.0f);
    };
    // Most cells are empty. What is printed on paper of a grey is darker than this.
    std::array<u16, 256> limits{};
    for (i32 paper = 0; paper < 256; ++paper) {
      i32 limit = static_cast<i32>((1 - least) * static_cast<f32>(paper));  // but for what is lost in rounding
      while (limit < 256 && depth_of(paper, limit) > least) ++limit;
      while (limit > 0 && !(depth_of(paper, limit - 1) > least)) --limit;
      limits[static_cast<std::size_t>(paper)] = static_cast<u16>(limit);
    }
    for (i32 y = 0; y < height; ++y) {
      const u8 *const paper = cells.paper.row(y), *const darkest = cells.darkest.row(y);
      for (i32 x = 0; x < width; ++x)
        if (darkest[x] < limits[paper[x]])
          ++at(x / side, y / side)[static_cast<std::size_t>(depth_of(paper[x], darkest[x]) * (STEPS - 1))];
    }
  }
  DEPTHS& at(i32 column, i32 row) { return depths[static_cast<std::size_t>(row * columns + column)]; }

  // Of the square and those around it.
  DEPTHS around(i32 column, i32 row) {
    DEPTHS sum{};
    for (i32 y = std::max(row - 1, 0); y <= std::min(row + 1, rows - 1); ++y)
      for (i32 x = std::max(column - 1, 0); x <= std::min(column + 1, columns - 1); ++x)
        for (std::size_t i = 0; i < STEPS; ++i) sum[i] += at(x, y)[i];
    return sum;
  }
};

// Against the print of most of the sheet: where all of it is pale, the sheet's own limits are lower. Stains
// and dirt have less of it than letters, and pictures more.
enum class PRINT : u8 { NONE, PALE, BLACK };
PRINT print_of(const DEPTHS& depths, f32 print, i32 cells) {
  constexpr f32 PALE = 0.4f, PALE_SHARE = 0.95f;             // of the usual depth; of the printed cells
  constexpr f32 LEAST_PRINTED = 0.08f, MOST_PRINTED = 0.6f;  // of all cells
  const auto end = depths.begin() + static_cast<std::ptrdiff_t>(PALE * print * STEPS);
  const i32 pale = std::accumulate(depths.begin(), end, 0), printed = std::accumulate(end, depths.end(), pale);
  const f32 share = static_cast<f32>(printed) / static_cast<f32>(cells);
  if (share <= LEAST_PRINTED || share >= MOST_PRINTED) return PRINT::NONE;
  return static_cast<f32>(pale) > PALE_SHARE * static_cast<f32>(printed) ? PRINT::PALE : PRINT::BLACK;
}

// The share of the printed squares that are pale. Their cells get a bit.
f32 mark_pale_squares(AREAS&& areas, f32 print, CImage& pale) {
  i32 count = 0, printed = 0;
  for (i32 row = 0; row < areas.rows; ++row)
    for (i32 column = 0; column < areas.columns; ++column) {
      const PRINT found = print_of(areas.around(column, row), print, 9 * areas.side * areas.side);
      printed += found != PRINT::NONE;
      if (found != PRINT::PALE) continue;
      ++count;
      for (i32 y = row * areas.side; y < std::min((row + 1) * areas.side, pale.height); ++y)
        for (i32 x = column * areas.side; x < std::min((column + 1) * areas.side, pale.width); ++x)
          pale.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
    }
  return static_cast<f32>(count) / static_cast<f32>(std::max(printed, 1));
}

}  // namespace

bool find_pale_print(const GREY_CELLS& cells, i32 resolution, CImage& pale, bool& is_faint) {
  constexpr f32 LEAST_DEPTH = 0.1f, LEAST_ON_CLEAN = 0.06f, CLEAN = 0.005f;  // of the paper's grey
  constexpr f32 MOST = 0.5f;
  is_faint = false;
  if (cells.roughness < CLEAN) {
    if (!pale.Create(cells.paper.width, cells.paper.height, 1)) return false;
    const f32 share = mark_pale_squares(AREAS(cells, resolution, LEAST_ON_CLEAN), cells.print, pale);
    is_faint = share > MOST;
    if (is_faint) return true;  // else the same depth may be print of the back
  }
  if (!pale.Create(cells.paper.width, cells.paper.height, 1)) return false;
  mark_pale_squares(AREAS(cells, resolution, LEAST_DEPTH), cells.print, pale);
  return true;
}

}  // namespace zenk
