// Where the edge of a line runs, with what touches it taken away.
//
// Letters hide the edges of the line that they stand on. What is seen of both edges tells where they go on below, to a
// fraction of a pixel; so it also tells at which pixel the edge of a leaning line steps to the next row.
#pragma once

#include <algorithm>
#include <vector>

#include "Core/ocrclass/base/directions.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct EDGE_COURSE {
  DIRECTION direction = EAST;  // in which places along the line are counted
  i32 origin = 0, bin = 1;     // the place of the first bin, and how far it is from one to the next
  i32 outwards = 1;            // whether rows grow (1) or fall (-1) away from the line
  std::vector<f32> rows;       // across the line, in the middle of each bin; empty: the edge is straight

  // Between the middles of two bins; the share of the way to the second one.
  struct PLACE {
    std::size_t first, second;
    f32 share;
  };
  // `place` counts from the origin.
  PLACE place_of(f32 place) const {
    const f32 at = place / static_cast<f32>(bin) - 0.5f;
    const i32 last = static_cast<i32>(rows.size()) - 1;
    const i32 i = std::clamp(static_cast<i32>(at), 0, std::max(last - 1, 0));
    return {static_cast<std::size_t>(i), static_cast<std::size_t>(std::min(i + 1, last)), at - static_cast<f32>(i)};
  }
  f32 row_at(const PLACE& place) const {
    const f32 a = rows[place.first], b = rows[place.second];
    return a + (b - a) * place.share;
  }
  f32 row_at(f32 place) const { return row_at(place_of(place)); }
  // How far a pixel stands out of the edge.
  f32 height(const PLACE& place, f32 row) const { return static_cast<f32>(outwards) * (row - row_at(place)); }
  f32 height(f32 place, f32 row) const { return height(place_of(place), row); }
  // The point of the edge at a place along the line; `aside` tells on which side of it.
  I2COORD point_at(i32 along, f32 aside) const;
  // Appends the steps from one point to another one on the edge, or close by. They never leave the line farther than
  // both points do.
  void append_steps(I2COORD from, I2COORD to, std::vector<u8>& codes) const;
};

}  // namespace zenk
