// Tells where the edge of a line runs, whatever lies beside it.
//
// Some segments of a line may be none of its edge: the feet of letters, serifs and bars lie within the tolerance that
// worn and bent lines need. Nearly all of them are short, so the long ones around a place tell where the line is there.
#pragma once

#include <vector>

#include "Core/ocrclass/rule_edges/line_segments.h"

namespace zenk {

class EDGE_PLACES {
 public:
  // The segments stand in their order along the line.
  explicit EDGE_PLACES(const LINE_SEGMENT& line);
  // The offset of the edge at a place along the line's direction. Quick when that is near the last one.
  f64 at(f64 place);
  // Beside a segment, which may be one of the partner's.
  f64 at(const EDGE_SEGMENT& segment) { return at(middle(segment)); }

 private:
  // Weighted sums over all segments up to one, for a line through some of them.
  struct SUMS {
    f64 n = 0, x = 0, y = 0, xx = 0, xy = 0;
  };

  f64 middle(const EDGE_SEGMENT& segment) const {
    return (place_along(segment.start, direction_) + place_along(segment.end, direction_)) / 2.0;
  }

  DIRECTION direction_;
  std::vector<f64> middles_;
  std::vector<SUMS> sums_;  // one more than segments
  // The first segments that were not before the last place, and before the ends of what is looked at around it.
  std::ptrdiff_t here_ = 0, first_ = 0, last_ = 0;
};

}  // namespace zenk
