// Lines seen along themselves: upright ones are turned, so that x runs along every line and y across it.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <utility>
#include <vector>

#include "host/page/page.h"

namespace zenk {

enum DIRECTION : int { LEVEL = 0, UPRIGHT = 1 };

inline RLINE oriented(RLINE line, int direction) {  // and back again
  if (direction == UPRIGHT) std::swap(line.x1, line.y1), std::swap(line.x2, line.y2);
  return line;
}
inline tagRECT oriented(const tagRECT& r, int direction) {
  return direction == UPRIGHT ? tagRECT{r.top, r.left, r.bottom, r.right} : r;
}
inline tagSIZE oriented(const tagSIZE& s, int direction) { return direction == UPRIGHT ? tagSIZE{s.cy, s.cx} : s; }
inline std::vector<tagRECT> oriented(std::vector<tagRECT> rects, int direction) {
  for (tagRECT& rect : rects) rect = oriented(rect, direction);
  return rects;
}

// Where an oriented line stands across; a line of one point is level.
struct LINE_EQUATION {
  f64 slope = 0, offset = 0;

  explicit LINE_EQUATION(const RLINE& line)
      : slope(line.x2 == line.x1 ? 0 : f64{1.0} * (line.y2 - line.y1) / (line.x2 - line.x1)),
        offset(line.y1 - slope * line.x1) {}
  f64 at(f64 along) const { return slope * along + offset; }
  i32 near(f64 along) const { return static_cast<i32>(at(along)); }  // truncated
};

inline i32 rounded(f64 value) { return static_cast<i32>(value > 0 ? value + 0.5 : value - 0.5); }
inline i32 length_of(const RLINE& line) { return line.x2 - line.x1; }  // of an oriented one

}  // namespace zenk
