/*
 * Recognises a row of one to three figures with a dash at each end, from box proportions and from
 * whether the figures read as letters or digits.
 */
#include "Engine/blocking/lines/dashed_number.h"

#include <algorithm>

#include "Engine/blocking/records/line_blocking.h"

namespace zenk {

bool is_dash_beside(const I2BOX& dash, const I2BOX& figures) {
  const i32 height = figures.height();
  // For figures 30 high, a dash is at most 10 high and 40 wide, at least 1.5 times as wide as
  // high, and strictly within their rows.
  return 3 * dash.height() <= height && 2 * dash.width() >= 3 * dash.height() && 3 * dash.width() <= 4 * height &&
         dash.y0 > figures.y0 && dash.y1 < figures.y1;
}

bool is_dashed_number(std::span<const CLUMP* const> row, f64 least_height, f64 most_height) {
  constexpr std::size_t MOST_FIGURES = 3;
  if (row.size() < 3 || row.size() > MOST_FIGURES + 2) return false;
  return std::ranges::all_of(row.subspan(1, row.size() - 2), [&](const CLUMP* figure) {
    const I2BOX& box = figure->box;
    return box.height() >= least_height && box.height() <= most_height && reads_as_alnum(*figure) &&
           is_dash_beside(row.front()->box, box) && is_dash_beside(row.back()->box, box);
  });
}

}  // namespace zenk
