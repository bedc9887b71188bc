#include "Engine/pparse/neighbours/dot_screens.h"

#include <algorithm>
#include <vector>

#include "Engine/pparse/records/cell_map.h"

namespace zenk {

namespace {

constexpr i32 LARGEST_DOTS_PER_INCH = 36;  // side by side
constexpr i32 COARSEST_SCREEN = 25 * 25;   // dots to the square inch; the dots and holes of small print reach a quarter
constexpr i32 REACHES_PER_INCH = 18;       // how far around a cell its dots are counted

}  // namespace

CImage find_dot_screens(const POLY_LIST& tree, i32 width, i32 height, i32 resolution) {
  const i32 columns = width / CELL_SIZE + 1, rows = height / CELL_SIZE + 1;
  const i32 largest = std::max(resolution / LARGEST_DOTS_PER_INCH, 2);
  std::vector<u16> dots(static_cast<std::size_t>(columns) * static_cast<std::size_t>(rows));
  const auto cell = [&](i32 x, i32 y) { return static_cast<std::size_t>(y * columns + x); };
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      const I2BOX& box = node.box;
      if (node.kind != POLYT_STEP || box.width() > largest || box.height() > largest) return;
      if (box.x0 >= 0 && box.y0 >= 0 && box.x0 < width && box.y0 < height)
        ++dots[cell(box.x0 / CELL_SIZE, box.y0 / CELL_SIZE)];
    });

  const i32 reach = std::max(resolution / (REACHES_PER_INCH * CELL_SIZE), 1);
  const i32 side = (2 * reach + 1) * CELL_SIZE;  // pixels
  const i32 many = std::max(side * side * COARSEST_SCREEN / std::max(resolution * resolution, 1), 4);
  const auto mark_of = [&](i32 x, i32 y) -> u8 {
    const std::size_t i = cell(x, y), row = static_cast<std::size_t>(columns);
    if (dots[i]) return DOTS_HERE;
    const bool beside = (x > 0 && dots[i - 1]) || (y > 0 && (dots[i - row] || (x > 0 && dots[i - row - 1])));
    return beside ? DOTS_BESIDE : 0;
  };
  CImage map;
  // Sums over the rows around each row, kept up from one row to the next.
  std::vector<i32> sums(static_cast<std::size_t>(columns));
  const auto add_row = [&](i32 y, i32 sign) {
    if (y < 0 || y >= rows) return;
    for (i32 x = 0; x < columns; ++x) sums[x] += sign * dots[cell(x, y)];
  };
  for (i32 y = 0; y < reach; ++y) add_row(y, 1);
  for (i32 y = 0; y < rows; ++y) {
    add_row(y + reach, 1);
    add_row(y - reach - 1, -1);
    i32 around = 0;
    for (i32 x = -reach; x < columns; ++x) {
      if (x + reach < columns) around += sums[x + reach];
      if (x - reach - 1 >= 0) around -= sums[x - reach - 1];
      if (x < 0 || around < many) continue;
      if (map.empty() && !map.Create(columns, rows, 8)) return map;
      // Up to the last cells with dots, where half of what lies around is paper.
      for (i32 r = std::max(y - 1, 0); r <= std::min(y + 1, rows - 1); ++r)
        for (i32 c = std::max(x - 1, 0); c <= std::min(x + 1, columns - 1); ++c) map.row(r)[c] = mark_of(c, r);
    }
  }
  return map;
}

}  // namespace zenk
