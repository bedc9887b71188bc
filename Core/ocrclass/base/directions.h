// The four ways along an axis.
#pragma once

#include "host/base/types.h"

namespace zenk {

// The codes of the steps that go there. EAST and WEST are rows, the others columns.
enum DIRECTION : u8 { EAST, NORTH, WEST, SOUTH };
constexpr DIRECTION opposite(DIRECTION d) { return static_cast<DIRECTION>((d + 2) & 3); }
constexpr bool is_row(DIRECTION d) { return d == EAST || d == WEST; }
// A point's place along the direction, which grows on the way there; and its row, or column.
template <class POINT>
constexpr auto place_along(const POINT& p, DIRECTION d) {
  return d == EAST ? +p.x : d == NORTH ? -p.y : d == WEST ? -p.x : +p.y;
}
template <class POINT>
constexpr auto place_across(const POINT& p, DIRECTION d) {
  return is_row(d) ? +p.y : +p.x;
}

}  // namespace zenk
