// How far the text of a page leans, and its cells set straight.
//
// No scan stands quite straight, and two degrees carry the edge of a column farther than the gap beside it is wide. So
// the lanes between columns are sought in straightened cells, and carried back.
#pragma once

#include "Engine/pparse/records/cell_map.h"

namespace zenk {

struct TEXT_SLANT {
  f32 lines = 0;    // how far a line of text sinks with each cell that it goes to the right
  f32 columns = 0;  // how far the edge of a column moves to the right with each cell that it goes down
};
// Of a map's text, up to about three degrees. Takes a few operations for each cell.
TEXT_SLANT text_slant(const CellMap& map);

// Moves the cells of an area, rows sideways and then columns up and down, so that its text stands straight. Each cell
// keeps a place of its own, but neighbours may come to stand one step apart.
class Straightening {
 public:
  // For an area with these cells; what is 0 does not count.
  Straightening(const CellMap& cells, const TEXT_SLANT& slant);
  CellMap straighten(const CellMap& map) const;
  // Calls `visit(x, y)` for the cells of a straight box, and for those that keep it connected sideways and upwards.
  // They may lie outside the area.
  template <class VISIT>
  void for_each_cell(const I2BOX& box, VISIT visit) const {
    for (i32 to_x = box.x0; to_x < box.x1; ++to_x)
      for (i32 to_y = box.y0; to_y < box.y1; ++to_y) {
        const i32 y = to_y - down(to_x), x = to_x - right(y);
        visit(x, y);
        if (const i32 below = to_x - right(y + 1); below != x) visit(below, y);
        if (const i32 beside = to_y - down(to_x + 1); beside != y) visit(x, beside);
      }
  }
  F4COORD restore(F4COORD place) const;

 private:
  static i32 at(const std::vector<i32>& shifts, i32 i) {
    return shifts[std::clamp(i, 0, static_cast<i32>(shifts.size()) - 1)];
  }
  i32 right(i32 y) const { return at(right_, y); }
  i32 down(i32 to_x) const { return at(down_, to_x); }

  i32 width_, height_;             // of the straight map
  std::vector<i32> right_, down_;  // by row of the area, by column of the straight map
};

}  // namespace zenk
