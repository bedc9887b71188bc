#include "Engine/pparse/columns/text_slant.h"

#include <cmath>

namespace zenk {

namespace {

constexpr f64 STEEPEST = 0.06;
constexpr i32 STRIP = 16;  // cells; within so few no slant moves anything by more than one
constexpr f64 CLEARLY_BETTER = 1.2;

// How much text stands in the lines of a map that run along an axis, for each strip across them: strip by strip.
struct StripProfiles {
  i32 lines, strips;
  std::vector<i32> cells;

  StripProfiles(const CellMap& map, Axis axis)
      : lines(map.length(across(axis))),
        strips((map.length(axis) + STRIP - 1) / STRIP),
        cells(static_cast<std::size_t>(lines) * static_cast<std::size_t>(strips)) {
    for (i32 y = 0; y < map.height(); ++y) {
      const u8* row = map.row(y);
      i32* to = cells.data() + (axis == Axis::X ? y : y / STRIP * lines);
      for (i32 x = 0; x < map.width(); ++x) to[axis == Axis::X ? x / STRIP * lines : x] += row[x] & CELL_TEXT;
    }
  }
};

// How sharply text and gaps part when the strips are moved by a slope: the sum of the squared steps from line to line.
f64 sharpness(const StripProfiles& profiles, f64 slope) {
  const i32 margin = static_cast<i32>(STEEPEST * STRIP * profiles.strips) + 3;
  std::vector<i32> sums(static_cast<std::size_t>(profiles.lines + 2 * margin));
  for (i32 i = 0; i < profiles.strips; ++i) {
    const i32* from = profiles.cells.data() + i * profiles.lines;
    i32* to = sums.data() + margin - std::lround(slope * STRIP * (i + 0.5));
    for (i32 line = 0; line < profiles.lines; ++line) to[line] += from[line];
  }
  f64 result = 0;
  for (std::size_t i = 1; i < sums.size(); ++i) {
    const f64 step = sums[i] - sums[i - 1];
    result += step * step;
  }
  return result;
}

// The slope at which the text parts best, or the expected one when that is nearly as good.
f64 best_slope(const CellMap& map, Axis axis, f64 expected) {
  const StripProfiles profiles(map, axis);
  const f64 step = 1.0 / map.length(axis);  // moves the last strip by a cell
  const f64 least = CLEARLY_BETTER * sharpness(profiles, expected);
  f64 best = expected, most = least;
  const auto look_at = [&](f64 slope) {
    if (const f64 score = sharpness(profiles, slope); score > most) best = slope, most = score;
  };
  for (f64 slope = -STEEPEST; slope <= STEEPEST; slope += 2 * step) look_at(slope);
  const f64 coarse = best;
  if (coarse != expected) look_at(coarse - step), look_at(coarse + step);
  return best;
}

}  // namespace

TEXT_SLANT text_slant(const CellMap& map) {
  if (map.empty()) return {};
  const f64 lines = best_slope(map, Axis::X, 0);
  // A page is turned as a whole, but pages of a bound book are warped.
  return {static_cast<f32>(lines), static_cast<f32>(best_slope(map, Axis::Y, -lines))};
}

Straightening::Straightening(const CellMap& cells, const TEXT_SLANT& slant) {
  // First with the upper left cell at its place, then from the corner of all cells.
  const auto shifts = [](f32 slope, i32 from, i32 to) {
    std::vector<i32> result;
    for (i32 i = from; i <= to; ++i) result.push_back(-static_cast<i32>(std::lround(slope * static_cast<f32>(i))));
    return result;
  };
  right_ = shifts(slant.columns, 0, cells.height());
  const auto [least, most] = std::minmax_element(right_.begin(), right_.end());
  const i32 margin = *least;
  down_ = shifts(slant.lines, margin, cells.width() + *most);
  I2BOX box;
  for (i32 y = 0; y < cells.height(); ++y) {
    const u8* row = cells.row(y);
    const i32 to_right = right(y);
    for (i32 x = 0; x < cells.width(); ++x)
      if (row[x]) box |= I2COORD{static_cast<i16>(x + to_right), static_cast<i16>(y + down(x + to_right - margin))};
  }
  if (box.x0 > box.x1) box = {0, 0, 0, 0};
  width_ = box.width() + 1;
  height_ = box.height() + 1;
  for (i32& shift : right_) shift -= box.x0;
  down_.erase(down_.begin(), down_.begin() + (box.x0 - margin));
  for (i32& shift : down_) shift -= box.y0;
}

CellMap Straightening::straighten(const CellMap& map) const {
  CellMap straight(width_, height_);
  for (i32 y = 0; y < map.height(); ++y)
    for (i32 x = 0; x < map.width(); ++x)
      if (const u8 cell = map.row(y)[x]) {
        const i32 to_x = x + right(y);
        straight.add(to_x, y + down(to_x), cell);
      }
  return straight;
}

F4COORD Straightening::restore(F4COORD place) const {
  const f32 y = place.y - static_cast<f32>(down(static_cast<i32>(place.x)));
  return {place.x - static_cast<f32>(right(static_cast<i32>(y))), y};
}

}  // namespace zenk
