// Polygons: closed outlines as vectors from a start point, the form of every region's outline.
//
// Vertex 0 is the start, vertex i + 1 lies one vector further, the last vector leads back. A polygon that runs
// counter-clockwise on the page has a positive area.
#pragma once

#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_VECT : POLY_BASE {
  std::vector<I2COORD> points;  // the vectors; `count` is their number. Set them with the functions below

  POLY_VECT() : POLY_BASE(POLYT_VECT) {}
  ~POLY_VECT() override;

 protected:
  explicit POLY_VECT(POLY_KIND k) : POLY_BASE(k) {}
};

// The node as a polygon, regions included, or null when it is none.
inline POLY_VECT* as_polygon(POLY_BASE* node) {
  return node && node->kind >= POLYT_VECT ? static_cast<POLY_VECT*>(node) : nullptr;
}
inline const POLY_VECT* as_polygon(const POLY_BASE* node) {
  return node && node->kind >= POLYT_VECT ? static_cast<const POLY_VECT*>(node) : nullptr;
}

// Calls visit(x, y, vector) for every vertex, with the vector that leaves it.
template <class VISIT>
inline void for_each_vector(const POLY_VECT& polygon, VISIT&& visit) {
  i32 x = polygon.start.x, y = polygon.start.y;
  for (const I2COORD v : polygon.points) {
    visit(x, y, v);
    x += v.x;
    y += v.y;
  }
}

// Sets the polygon, with box, area, perimeter and POLY_INVERSE; the height becomes 0. Vectors of no length go, spikes
// are cut off (which may move the start), and vectors in one line become one, but for the last with the first. The
// number of vectors that remain; 0 leaves a polygon without extent at the start.
i32 vect_set_points(POLY_VECT& polygon, I2COORD start, std::vector<I2COORD> vectors);
// The same, and the boxes of the nodes above grow with it, up to a region that keeps its own.
i32 vect_set_points_grow(POLY_VECT& polygon, I2COORD start, std::vector<I2COORD> vectors);

i32 vect_set_rect(POLY_VECT& polygon, I2COORD p0, I2COORD p1);  // starts at p0, first along y
inline i32 vect_set_box(POLY_VECT& polygon, const I2BOX& box) {
  return vect_set_rect(polygon, box.top_left(), box.bottom_right());
}
inline i32 vect_set_size(POLY_VECT& polygon, i32 width, i32 height) {
  return vect_set_rect(polygon, {}, {clamp_i16(width), clamp_i16(height)});
}

// Takes everything as given, for readers of files; the vectors are then to be filled in.
void vect_setup(POLY_VECT& polygon, I2COORD start, const I2BOX& box, i32 area, i32 measure, i32 n);
inline void vect_set_step(POLY_VECT& polygon, i32 i, I2COORD vector) { polygon.points[i] = vector; }

// Polygon, parent, height, flags and colour of the source; dest stands in no new list.
i32 vect_copy(POLY_VECT& dest, const POLY_VECT& source);
// The source's vectors, set anew.
i32 vect_from_outline(POLY_VECT& dest, const POLY_VECT& source);

}  // namespace zenk
