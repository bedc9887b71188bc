// What a large component of ink is by its outline: a frame of straight sides, a scrawl that turns again and again, or
// neither. Beside the search for titles, for hosts that tell lettering from drawings.
#pragma once

#include <vector>

#include "host/base/geometry.h"
#include "host/image/image.h"

namespace zenk {

struct CONTOUR_SHAPE {
  tagRECT rect;
  u32 direction = 0;         // of most of its edges: 0 upright, 1 rising, 2 level, 3 falling
  u32 run_x = 0, run_y = 0;  // how far the longest run of such edges goes
  bool zigzag = false;       // its sides go to and fro
  bool dominant = false;     // one direction makes at least half of a large outline
  u32 shape = 0;             // 0, 1 or 2: the more of a scrawl
  u32 overlaps = 0;          // other components that lie in its box
  u32 codes = 0;             // length of the outline
};

class CONTOUR_ANALYSER {
 public:
  // `closing` takes the last run of edges into account, too, and tells shapes 1 and 2 apart.
  explicit CONTOUR_ANALYSER(const PIXELS& image, bool closing = false);

  // Follows the outline that passes the corner `start`. False: there is none, or it is too long. Small components are
  // passed over.
  bool add_component_contour(const tagRECT& rect, I2COORD start);
  // Components whose boxes count as overlapping from now on.
  void add_neighbour(const tagRECT& rect) { neighbours_.push_back({.rect = rect}); }

  const std::vector<CONTOUR_SHAPE>& shapes() const { return shapes_; }
  const std::vector<CONTOUR_SHAPE>& neighbours() const { return neighbours_; }

 private:
  struct POINT {
    i32 x, y;
  };
  static std::vector<POINT> simplify_contour(const std::vector<POINT>& points, i32 tolerance);
  bool classify_contour(const std::vector<POINT>& corners, CONTOUR_SHAPE& shape) const;

  const PIXELS& image_;
  const bool closing_;
  const i64 area_limit_;  // half a square inch
  std::vector<CONTOUR_SHAPE> shapes_, neighbours_;
};

}  // namespace zenk
