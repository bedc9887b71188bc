#include "Core/ocrclass/rule_edges/edge_course.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/outlines/outline_cutting.h"

namespace zenk {

namespace {

// As std::lround does, which is a call for every step.
i32 rounded(f32 row) { return static_cast<i32>(static_cast<f64>(row) + (row < 0 ? -0.5 : 0.5)); }

}  // namespace

I2COORD EDGE_COURSE::point_at(i32 along, f32 aside) const {
  const auto row = static_cast<i16>(rounded(row_at(static_cast<f32>(along - origin) + aside)));
  const auto place = static_cast<i16>(direction == NORTH || direction == WEST ? -along : along);
  return is_row(direction) ? I2COORD{place, row} : I2COORD{row, place};
}

void EDGE_COURSE::append_steps(I2COORD from, I2COORD to, std::vector<u8>& codes) const {
  if (rows.empty()) {
    append_straight_steps(to - from, codes);
    return;
  }
  const i32 first = place_along(from, direction) - origin, last = place_along(to, direction) - origin;
  const i32 way = last < first ? -1 : 1;
  const u8 along = way > 0 ? direction : opposite(direction);
  const DIRECTION lower = is_row(direction) ? SOUTH : EAST;  // towards higher rows, or columns
  const auto row_of = [&](i32 place) { return rounded(row_at(static_cast<f32>(place) + static_cast<f32>(way) / 2)); };
  i32 row = place_across(from, direction);
  const i32 end = place_across(to, direction);
  // Both ends may lie on the same side of it: then the edge does so, too, from one to the other.
  i32 aside = 0;
  if (first != last) {
    const i32 a = row - row_of(first), b = end - row_of(last - way);
    if ((a < 0) == (b < 0)) aside = std::abs(a) < std::abs(b) ? a : b;
  }
  const auto go_to = [&](i32 next) {
    codes.insert(codes.end(), static_cast<std::size_t>(std::abs(next - row)), next > row ? lower : opposite(lower));
    row = next;
  };
  const i32 outermost = outwards > 0 ? std::max(row, end) : std::min(row, end);
  for (i32 place = first; place != last; place += way) {
    const i32 next = row_of(place) + aside;
    go_to((next - outermost) * outwards > 0 ? outermost : next);
    codes.push_back(along);
  }
  go_to(end);
}

}  // namespace zenk
