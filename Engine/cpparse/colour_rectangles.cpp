/*
 * Finds the polygons that run along the margins of their own box nearly all the way around.
 * is_color_rectangle walks the vertices, skips what dips into the box, and adds up the signed
 * movement in each margin, so that doubling back cancels out and either direction of the walk
 * gives the same answer. find_color_rectangles applies this to a tree, sets the flag and stores
 * the trimmed outline.
 */
#include "Engine/cpparse/colour_rectangles.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/records/vector_polygon.h"
#include "Engine/cpparse/edge_map.h"

namespace zenk {

namespace {

// The box without a margin, in which a rectangle has no business.
I2BOX inner_box(const I2BOX& box) {
  constexpr f32 MARGIN = 0.035f;
  const i32 w = box.width(), h = box.height();
  i32 x = static_cast<i32>(MARGIN * static_cast<f32>(w) + 1), y = static_cast<i32>(MARGIN * static_cast<f32>(h) + 1);
  if (w > 4) x = std::max(x, 2);
  const i32 aspect = h > 0 ? 100 * w / h : 0;
  // A long band gets less margin at its ends and more along its long sides: for 1000 by 100 the
  // margins 36 and 4 become 18 and 8.
  if ((aspect < 50 || aspect > 200) && std::max(x, y) > 10) {
    const bool grows_x = x <= y;
    x = grows_x ? 2 * x : x / 2;
    y = grows_x ? y / 2 : 2 * y;
  }
  if (w > 4) x = std::max(x, 2);
  if (h > 4) y = std::max(y, 2);
  const auto shrunk = [](i32 from, i32 to, i32 margin) {
    // Margins that cross leave an empty inner box, and is_inside then holds for no point.
    const i32 middle = (from + to) / 2;
    return from + margin > to - margin ? std::pair(middle, middle) : std::pair(from + margin, to - margin);
  };
  const auto [x0, x1] = shrunk(box.x0, box.x1, x);
  const auto [y0, y1] = shrunk(box.y0, box.y1, y);
  return {x0, y0, x1, y1};
}

}  // namespace

bool is_color_rectangle(const POLY_VECT& polygon, std::vector<I2COORD>& trimmed) {
  constexpr f32 ALL_AROUND = 0.9f, OF_EACH_SIDE = 0.68f;  // of what the box has
  constexpr f32 WIDEST_BAY = 0.2f, LARGEST_BAY = 0.1f;
  const I2BOX inner = inner_box(polygon.box);
  const f32 w = static_cast<f32>(polygon.box.width()), h = static_cast<f32>(polygon.box.height());
  const auto is_inside = [&inner](I2COORD p) {
    return p.x > inner.x0 && p.x < inner.x1 && p.y > inner.y0 && p.y < inner.y1;
  };
  std::vector<I2COORD> points;
  for_each_vector(polygon, [&points](i32 x, i32 y, I2COORD) { points.push_back({clamp_i16(x), clamp_i16(y)}); });
  // A bay that holds the first point would else be seen as two.
  const auto outside = std::ranges::find_if_not(points, is_inside);
  // An empty outline ends here too, before the modulo below.
  if (outside == points.end()) return false;
  std::ranges::rotate(points, outside);

  trimmed.clear();
  i32 left = 0, top = 0, right = 0, bottom = 0;
  I2BOX bay;
  bool in_bay = false;
  // One round more than there are points comes back to the first, which lies outside, and so
  // closes a bay at the end.
  for (std::size_t i = 0; i <= points.size(); ++i) {
    const I2COORD p = points[i % points.size()];
    if (is_inside(p)) {
      if (!in_bay) bay = {};
      bay |= p;
      in_bay = true;
      continue;
    }
    if (in_bay) {
      bay |= p;
      const f32 bay_w = static_cast<f32>(bay.width()), bay_h = static_cast<f32>(bay.height());
      // In a box of 100 by 100, a bay of 30 by 15 passes, one of 25 by 25 is too wide both ways,
      // and one of 60 by 18 is too large.
      if ((bay_w > WIDEST_BAY * w && bay_h > WIDEST_BAY * h) || bay_w * bay_h > LARGEST_BAY * w * h) return false;
      in_bay = false;
    }
    if (i == points.size()) break;
    trimmed.push_back(p);
    const I2COORD next = points[(i + 1) % points.size()];
    const i32 dx = next.x - p.x, dy = next.y - p.y;
    if (p.y <= inner.y0) top -= dx;
    if (p.x <= inner.x0) left += dy;
    if (p.y >= inner.y1) bottom += dx;
    if (p.x >= inner.x1) right -= dy;
  }
  const auto covers = [](i32 run, f32 side) { return static_cast<f32>(std::abs(run)) > OF_EACH_SIDE * side; };
  // For a box of 100 by 50 the four sums must exceed 270 together, 68 each at top and bottom, and
  // 34 each at left and right.
  return static_cast<f32>(std::abs(left + top + right + bottom)) > ALL_AROUND * 2 * (w + h) && covers(left, h) &&
         covers(right, h) && covers(top, w) && covers(bottom, w);
}

void find_color_rectangles(const POLY_LIST& tree, CImage* edges) {
  std::vector<I2COORD> points;
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](POLY_BASE& node) {
      POLY_VECT* polygon = as_polygon(&node);
      if (!polygon) return;
      const bool is_rectangle = is_color_rectangle(*polygon, points);
      poly_set_flag2(node, POLY2_REGULAR, false);
      poly_set_flag2(node, POLY2_RECTANGULAR, is_rectangle);
      if (!is_rectangle) return;
      if (static_cast<i32>(points.size()) < polygon->count) {
        std::vector<I2COORD> vectors;
        for (std::size_t i = 0; i < points.size(); ++i) vectors.push_back(points[(i + 1) % points.size()] - points[i]);
        vect_set_points(*polygon, points[0], std::move(vectors));
      }
      // This follows the trimming, so that the outline cleared is the one the polygon now has.
      if (edges) clear_outline_in_map(*polygon, *edges);
    });
}

}  // namespace zenk
