// Polygons read row by row, to fill or measure their inside.
#pragma once

#include <span>
#include <vector>

#include "host/geometry.h"
#include "host/types.h"

namespace zenk {

struct POLY_VECT;

// The sorted crossings of a polygon with a row or column. With children, their crossings take part, so holes drop out:
// the children in order, up to the first that is neither polygon nor region.
class POLY_SPAN_MAP {
 public:
  POLY_SPAN_MAP() = default;
  POLY_SPAN_MAP(const POLY_VECT& polygon, bool with_children) { attach(polygon, with_children); }
  void attach(const POLY_VECT& polygon, bool with_children) { polygon_ = &polygon, with_children_ = with_children; }

  // Run i of a row goes from element 2 i to element 2 i + 1, exclusive. Valid until the next call.
  std::span<const i16> row(i32 y);
  std::span<const i16> column(i32 x);

 private:
  template <class AXIS>
  std::span<const i16> spans(i32 line);

  const POLY_VECT* polygon_ = nullptr;
  bool with_children_ = false;
  std::vector<i16> crossings_;
};
inline void map_attach_node(POLY_SPAN_MAP& map, const POLY_VECT& polygon, bool with_children) {
  map.attach(polygon, with_children);
}
inline std::span<const i16> map_row_spans(POLY_SPAN_MAP& map, i32 y) { return map.row(y); }
inline std::span<const i16> map_column_spans(POLY_SPAN_MAP& map, i32 x) { return map.column(x); }

}  // namespace zenk
