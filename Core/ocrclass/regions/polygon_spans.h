// Polygons read row by row, to fill or measure their inside.
#pragma once

#include <span>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_VECT;

// The sorted crossings of a polygon with a row or column. With children, their crossings take part, so holes drop out:
// the children in order, up to the first that is neither polygon nor region.
class POLY_SPAN_MAP {
 public:
  POLY_SPAN_MAP() = default;
  POLY_SPAN_MAP(const POLY_VECT& polygon, bool with_children) { attach(polygon, with_children); }
  void attach(const POLY_VECT& polygon, bool with_children) {
    polygon_ = &polygon, with_children_ = with_children;
    lines_read_ = 0;
  }

  // Run i of a row goes from element 2 i to element 2 i + 1, exclusive. Valid until the next call. The polygons must
  // not change in between. Costs least from top to bottom, or from left to right: as much as there are edges on the
  // way.
  std::span<const i16> row(i32 y);
  std::span<const i16> column(i32 x);

 private:
  // A side that crosses the lines from `first` up to `end`, which it leaves out.
  struct EDGE {
    i16 first, end;
    i16 across, along;  // its start
    i32 d_across, d_along;
    i16 at(i32 line) const;
  };

  template <class AXIS>
  std::span<const i16> spans(i32 line);
  template <class AXIS, class ADD>
  void each_edge(ADD&& add) const;
  void sweep_to(i32 line);

  const POLY_VECT* polygon_ = nullptr;
  bool with_children_ = false;
  std::vector<i16> crossings_;
  // When more than a few lines are read, the edges are sorted, and those that cross the last line are kept.
  i32 lines_read_ = 0, last_line_ = 0;
  bool has_rows_ = false;           // else columns
  std::vector<EDGE> edges_, open_;  // by their first line; those that cross the last line, and some that ended there
  std::size_t next_edge_ = 0;       // the first one that lies beyond the last line
};
inline void map_attach_node(POLY_SPAN_MAP& map, const POLY_VECT& polygon, bool with_children) {
  map.attach(polygon, with_children);
}
inline std::span<const i16> map_row_spans(POLY_SPAN_MAP& map, i32 y) { return map.row(y); }
inline std::span<const i16> map_column_spans(POLY_SPAN_MAP& map, i32 x) { return map.column(x); }

}  // namespace zenk
