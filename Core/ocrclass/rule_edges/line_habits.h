// What the lines of one direction have in common on a page.
//
// Letters hide much of the lines that they stand on, and breaks leave short pieces. The lines that were seen before
// tell how such a piece leans, how thick it is, and how far its edges stray by themselves.
#pragma once

#include <array>
#include <vector>

#include "host/base/types.h"

namespace zenk {

// How far the pixels of edges stand off from a straight line.
class EDGE_WEAR {
 public:
  static constexpr f32 LEAST_LIMIT = 0.58f;  // nobody knows better where a line runs
  static constexpr f32 ROUNDED = 0.5f;       // pixels; what stands off no farther shows no wear

  void add(f32 distance, f32 pixels = 1);
  void add(const EDGE_WEAR& other);
  // Hardly any pixel of the line stands off farther than that. When it is short, these count as well.
  f32 limit(const EDGE_WEAR& line) const;

 private:
  static constexpr f32 STEP = 0.05f;  // pixels
  std::array<f32, 10> off_{};         // how many, by distance beyond what rounding makes
  f32 count_ = 0;
};

class LINE_HABITS {
 public:
  EDGE_WEAR wear;

  bool knows_slope() const { return spread_ > 0; }
  f64 slope() const { return drift_ / spread_; }  // pixels across for each along the line
  void add_slope(f64 spread, f64 drift) { spread_ += spread, drift_ += drift; }  // sums of squares and products
  // The usual thickness nearest to that of a line; its own when there is none.
  f64 thickness_near(f64 thickness) const;
  void add_thickness(f64 thickness, f64 length);

 private:
  struct KIND {
    f64 thickness, length;
  };
  f64 spread_ = 0, drift_ = 0;
  std::vector<KIND> kinds_;  // of lines; a few
  f64 length_ = 0;           // of all
};

}  // namespace zenk
