// Random rectilinear polygons and the pixels that they cover, to compare the polygon queries with.
#pragma once

#include <random>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/regions/polygon_spans.h"
#include "Core/ocrclass/regions/rectangle_union.h"
#include "host/base/geometry.h"

namespace zenk {

class POLYGON_DICE {
 public:
  static constexpr i32 SIDE = 24;  // all polygons lie between 0 and that

  explicit POLYGON_DICE(u32 seed) : random_(seed) {}
  i32 below(i32 n) { return static_cast<i32>(random_() % static_cast<u32>(n)); }
  I2COORD point() { return {static_cast<i16>(below(SIDE + 1)), static_cast<i16>(below(SIDE + 1))}; }
  I2BOX box() {
    const I2COORD p = point(), q = point();
    return I2BOX(p, q);
  }
  // The outer outline of some boxes; it may touch itself at corners.
  void polygon(POLY_VECT& polygon) {
    std::vector<I2BOX> boxes{{8, 8, 14, 14}};
    for (i32 n = below(8); n > 0; --n) boxes.push_back(box());
    const POLY_LIST outlines = rect_union_outlines(boxes);
    vect_from_outline(polygon, *as_polygon(outlines.front()));
  }

 private:
  std::mt19937 random_;
};

// Which pixels a polygon covers.
class COVERED {
 public:
  explicit COVERED(const POLY_VECT& polygon) : map_(polygon, false) {}
  bool operator()(i32 x, i32 y) {
    if (y != row_) spans_ = map_.row(row_ = y);
    for (std::size_t i = 0; i < spans_.size(); i += 2)
      if (spans_[i] <= x && x < spans_[i + 1]) return true;
    return false;
  }

 private:
  POLY_SPAN_MAP map_;
  i32 row_ = -1;
  std::span<const i16> spans_;
};

}  // namespace zenk
