/*
 * Builds polygons from vectors and derives their box, area and perimeter. vect_set_points joins
 * vectors in one line, trims spikes where the last vector meets the first, and only then measures,
 * so the figures describe the cleaned outline. The grow, rectangle and outline variants go through
 * it; vect_setup and vect_copy take the figures as given.
 */
#include "Core/ocrclass/records/vector_polygon.h"

#include <cmath>
#include <utility>

#include "Core/ocrclass/records/region.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

bool parallel(I2COORD a, I2COORD b) { return a.x * b.y == a.y * b.x; }
// Two products of 16-bit coordinates can add up to 2^31, hence the 64-bit sum.
bool returns(I2COORD a, I2COORD b) { return parallel(a, b) && static_cast<i64>(a.x) * b.x + a.y * b.y < 0; }

i32 vector_length(I2COORD v) {
  const i64 square = static_cast<i64>(v.x) * v.x + static_cast<i64>(v.y) * v.y;
  return square < 1024 ? sqrt_tab[square] : static_cast<i32>(std::sqrt(static_cast<f64>(square)));
}

// Joins vectors that lie in one line, whether they go on or lead back. What a join uncovers is looked at again.
void join_lines(std::vector<I2COORD>& vectors) {
  // The first n entries are a stack of finished vectors. In (5,0), (0,3), (0,-3), (2,0) the middle
  // pair cancels, which uncovers (5,0) for the last vector and leaves (7,0).
  std::size_t n = 0;
  for (I2COORD v : vectors) {
    while (v != I2COORD{} && n > 0 && parallel(vectors[n - 1], v)) v += vectors[--n];
    if (v != I2COORD{}) vectors[n++] = v;
  }
  vectors.resize(n);
}

// Cuts off a spike that reaches over the polygon's end, which moves the start.
void remove_end_spikes(std::vector<I2COORD>& vectors, I2COORD& start) {
  std::size_t first = 0, end = vectors.size();
  while (end - first >= 2 && returns(vectors[end - 1], vectors[first])) {
    const I2COORD last = vectors[--end];
    if (vectors[first] + last == I2COORD{}) {
      start += vectors[first++];
    } else {
      // With last (-4,0) and first (10,0) the start is the spike's tip: it moves by (4,0) and the
      // first vector becomes (6,0).
      start -= last;
      vectors[first] += last;
    }
  }
  vectors.resize(end);
  vectors.erase(vectors.begin(), vectors.begin() + static_cast<std::ptrdiff_t>(first));
}

}  // namespace

POLY_VECT::~POLY_VECT() = default;

i32 vect_set_points(POLY_VECT& polygon, I2COORD start, std::vector<I2COORD> vectors) {
  join_lines(vectors);
  remove_end_spikes(vectors, start);
  vectors.shrink_to_fit();

  i64 area = 0, length = 0;
  i32 x = 0, y = 0, x0 = 0, y0 = 0, x1 = 0, y1 = 0;
  for (const I2COORD v : vectors) {
    area += static_cast<i64>(y) * v.x - static_cast<i64>(x) * v.y;
    length += vector_length(v);
    x += v.x, y += v.y;
    x0 = std::min(x0, x), x1 = std::max(x1, x);
    y0 = std::min(y0, y), y1 = std::max(y1, y);
  }
  polygon.count = static_cast<i32>(vectors.size());
  polygon.points = std::move(vectors);
  polygon.start = start;
  polygon.height = 0;
  polygon.box = I2BOX(start.x + x0, start.y + y0, start.x + x1, start.y + y1);
  polygon.area = static_cast<i32>(area / 2);
  polygon.measure = static_cast<i32>(length);
  // Tests the doubled area, so a clockwise triangle of area -1/2 is marked although its stored
  // area is 0.
  poly_set_flag(polygon, POLY_INVERSE, area < 0);
  return polygon.count;
}

i32 vect_set_points_grow(POLY_VECT& polygon, I2COORD start, std::vector<I2COORD> vectors) {
  const i32 count = vect_set_points(polygon, start, std::move(vectors));
  const I2BOX own = polygon.box;
  for (const POLY_BASE* child : polygon.children) polygon.box |= child->box;
  if (own.contains(polygon.box)) return count;
  const POLY_BASE* below = &polygon;
  for (POLY_BASE* node = polygon.parent; node; node = node->parent) {
    // The climb ends here, so nodes above a region that keeps its box do not grow either.
    if (const POLY_REGN* region = as_region(node); region && region_test_flags(*region, POLY_REGN::KEEPS_BOX)) break;
    poly_add_box(*node, below->box);
    below = node;
  }
  return count;
}

i32 vect_set_rect(POLY_VECT& polygon, I2COORD p0, I2COORD p1) {
  const I2COORD d = p1 - p0;
  // For d = (4,3) the doubled area sums to 24 and is stored as 12; d = (4,-3) gives -12 and sets
  // POLY_INVERSE. If d.x or d.y is 0, the sides cancel and no vector remains.
  return vect_set_points(polygon, p0, {{0, d.y}, {d.x, 0}, {0, static_cast<i16>(-d.y)}, {static_cast<i16>(-d.x), 0}});
}

void vect_setup(POLY_VECT& polygon, I2COORD start, const I2BOX& box, i32 area, i32 measure, i32 n) {
  polygon.start = start;
  polygon.box = box;
  polygon.area = area;
  polygon.measure = measure;
  polygon.height = 0;
  // Zero vectors hold the places for vect_set_step, which does not grow the list.
  polygon.points.assign(static_cast<std::size_t>(n), {});
  polygon.count = n;
}

// The children, flags2 and shape_class of dest stay as they are.
i32 vect_copy(POLY_VECT& dest, const POLY_VECT& source) {
  dest.points = source.points;
  dest.count = source.count;
  dest.box = source.box;
  dest.start = source.start;
  dest.area = source.area;
  dest.measure = source.measure;
  dest.parent = source.parent;
  dest.height = source.height;
  dest.flags = source.flags;
  dest.colour = source.colour;
  return dest.count;
}

i32 vect_from_outline(POLY_VECT& dest, const POLY_VECT& source) {
  return vect_set_points(dest, source.start, source.points);
}

}  // namespace zenk
