#include "Core/ocrclass/outlines/polygon_from_outline.h"

#include <algorithm>
#include <array>
#include <utility>

#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/vector_polygon.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

i64 cross_product(I2COORD a, I2COORD b) { return static_cast<i64>(a.x) * b.y - static_cast<i64>(a.y) * b.x; }
i64 squared_length(I2COORD v) { return static_cast<i64>(v.x) * v.x + static_cast<i64>(v.y) * v.y; }

// The next vertex as far as the chain has gone beyond the last one: the outermost point by turning direction.
class NEXT_VERTEX {
 public:
  explicit NEXT_VERTEX(const POLY_STEP& outline) : outward_(poly_test_flag(outline, POLY_INVERSE) ? -1 : 1) {}

  I2COORD point;         // from the last vertex
  i32 steps = 0;         // from there to the point
  bool is_bent = false;  // the chain has left the straight line since the last vertex

  void begin(I2COORD step) {
    point = step;
    steps = 1;
    is_bent = false;
  }
  // Looks at the point `reached`, n steps from the last vertex. `may_take` is false when it lies too far away.
  void look_at(I2COORD reached, i32 n, bool may_take) {
    const i64 turn = cross_product(point, reached) * outward_;
    is_bent |= turn != 0;
    if (may_take && turn >= 0) point = reached, steps = n;
  }

 private:
  i32 outward_;
};

void copy_node_fields(POLY_VECT& region, const POLY_STEP& outline) {
  region.height = outline.height;
  region.flags = outline.flags;
  poly_set_color(region, poly_color(outline));
}

// The four outermost points along the diagonals, in the outline's own direction.
i32 set_quadrilateral(POLY_VECT& region, const POLY_STEP& outline) {
  std::array<I2COORD, 4> corners = outline_diagonal_extremes(outline);
  if (poly_test_flag(outline, POLY_INVERSE)) std::swap(corners[1], corners[3]);
  std::vector<I2COORD> vectors;
  for (std::size_t i = 0; i < 4; ++i) vectors.push_back(corners[(i + 1) % 4] - corners[i]);
  return vect_set_points(region, corners[0], std::move(vectors));
}

bool is_boxlike(const POLY_STEP& outline) {
  constexpr f64 MARGIN = 0.035;  // of the side that runs along it
  const I2COORD margins{static_cast<i16>(dblmuldbl(outline.box.height(), MARGIN) + 1),
                        static_cast<i16>(dblmuldbl(outline.box.width(), MARGIN) + 1)};
  return outline_is_rectangular(outline, margins) && !outline_is_rounded_frame(outline);
}

}  // namespace

std::vector<I2COORD> outline_polygon_approx(const POLY_STEP& outline, i32 length) {
  if (outline.count == 0) return {{}};
  const i64 longest = static_cast<i64>(length) * length;
  i64 limit = longest;  // squared; 0 along a straight run, where every step sets a vertex and joins the vector before
  std::vector<I2COORD> vectors;
  I2COORD reached;      // from the last vertex
  i32 last_vertex = 0;  // its step
  NEXT_VERTEX next(outline);
  for (i32 i = 0; i < outline.count; ++i) {
    reached += step_vector_at(outline, i);
    if (i == 0) {
      next.begin(reached);
      continue;
    }
    const bool is_near = squared_length(reached) <= limit;
    next.look_at(reached, i + 1 - last_vertex, is_near);
    if (is_near) continue;

    if (!vectors.empty() && cross_product(vectors.back(), next.point) == 0) {
      vectors.back() += next.point;
    } else {
      vectors.push_back(next.point);
      limit = next.is_bent ? longest : 0;
    }
    last_vertex += next.steps;
    reached -= next.point;
    I2COORD again;
    next.begin(again += step_vector_at(outline, last_vertex));
    for (i32 k = last_vertex + 1; k <= i; ++k)
      next.look_at(again += step_vector_at(outline, k), k + 1 - last_vertex, true);
  }
  vectors.push_back(reached);
  return vectors;
}

i32 region_outline_build(POLY_VECT& region, const POLY_STEP& outline, i32 scale) {
  const auto scaled = [scale](i32 x, i32 y) { return I2COORD{clamp_i16(x * scale), clamp_i16(y * scale)}; };
  const I2COORD start = scaled(outline.start.x, outline.start.y);
  std::vector<I2COORD> vectors;
  I2COORD corner = start;
  int last_code = outline.count > 0 ? step_code_at(outline, 0) : 0;
  for_each_step(outline, [&](i32 x, i32 y, int code) {
    if (code == last_code) return;
    const I2COORD point = scaled(x, y);
    vectors.push_back(point - corner);
    corner = point;
    last_code = code;
  });
  vectors.push_back(start - corner);
  const i32 count = vect_set_points(region, start, std::move(vectors));
  copy_node_fields(region, outline);
  return count;
}

i32 make_region_outline(POLY_VECT& region, const POLY_STEP& outline, u32 a, u32 b) {
  constexpr u64 ANY_LENGTH = 1 << 17;  // beyond the diagonal of any page
  std::vector<I2COORD> vectors;
  if (!is_boxlike(outline))
    vectors = outline_polygon_approx(outline, static_cast<i32>(std::min(static_cast<u64>(a) * b, ANY_LENGTH)));
  const i32 count = vectors.size() < 4 ? set_quadrilateral(region, outline)
                                       : vect_set_points(region, outline.start, std::move(vectors));
  copy_node_fields(region, outline);
  return count;
}

}  // namespace zenk
