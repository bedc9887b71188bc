/*
 * Cuts a polygon into boxes from top to bottom, and fills rectangular notches in an outline. Both
 * work on a ring of corners taken from the polygon's vectors, in which the last corner is followed
 * by the first. The cutting leaves the polygon as it is; the filling edits the ring and sets a new
 * start and new vectors only when a notch was filled.
 */
#include "Core/ocrclass/regions/polygon_boxes.h"

#include <algorithm>
#include <cstddef>

#include "Core/ocrclass/records/vector_polygon.h"

namespace zenk {

namespace {

// The end of each vector; the last one is the start.
std::vector<I2COORD> corners_of(const POLY_VECT& polygon) {
  std::vector<I2COORD> corners;
  corners.reserve(polygon.points.size());
  for_each_vector(polygon, [&](i32 x, i32 y, I2COORD v) {
    corners.push_back({static_cast<i16>(x + v.x), static_cast<i16>(y + v.y)});
  });
  return corners;
}

}  // namespace

// Two chains go down from the top corner, one each way around, and the boxes lie between them.
std::vector<I2BOX> vect_to_slab_boxes(const POLY_VECT& polygon) {
  const std::vector<I2COORD> corners = corners_of(polygon);
  if (corners.size() <= 4) {
    I2BOX bounds(polygon.start, polygon.start);
    for (const I2COORD corner : corners) bounds |= corner;
    return {bounds};
  }
  const auto [top, bottom] = std::ranges::minmax_element(corners, {}, &I2COORD::y);
  // A flat polygon would not enter the loop below and would give no box at all.
  if (top->y == bottom->y) return {polygon.box};

  const std::size_t n = corners.size();
  std::size_t forward = static_cast<std::size_t>(top - corners.begin()), backward = forward;
  std::vector<I2BOX> boxes;
  i32 before_x = 0, before_backward_x = 0;
  // Both chains stop at their next corner below `level`, so `end` is greater than `level` and the
  // loop advances. Corners (0,10) (10,10) (10,5) (5,5) (5,0) (0,0) give the boxes 0,0,5,5 and
  // 0,5,10,10.
  for (i32 level = top->y; level < bottom->y;) {
    while (corners[forward].y <= level) forward = forward + 1 == n ? 0 : forward + 1;
    while (corners[backward].y <= level) backward = backward == 0 ? n - 1 : backward - 1;
    const I2COORD a = corners[forward], b = corners[backward];
    const i32 end = std::min(a.y, b.y);
    if (!boxes.empty() && a.x == before_x && b.x == before_backward_x)
      boxes.back().y1 = static_cast<i16>(end);
    else
      boxes.emplace_back(std::min(a.x, b.x), level, std::max(a.x, b.x), end);
    before_x = a.x, before_backward_x = b.x;
    level = end;
  }
  return boxes;
}

void region_outline_rectify(POLY_VECT& polygon) {
  if (polygon.points.size() < 5 || polygon.area <= 0) return;
  std::vector<I2COORD> ring;
  for_each_vector(polygon, [&](i32 x, i32 y, I2COORD v) {
    if (v != I2COORD{}) ring.push_back({static_cast<i16>(x), static_cast<i16>(y)});
  });
  const I2COORD first = polygon.points.front(), last = polygon.points.back();
  if ((first.x == 0 && last.x == 0) || (first.y == 0 && last.y == 0)) ring.erase(ring.begin());  // starts within a side

  bool any_filled = false;
  // A filled notch can leave a new one at corners already passed, so passes repeat until one fills
  // nothing. Each filling shortens the ring, which ends the loop.
  for (bool filled = true; filled;) {
    filled = false;
    for (std::size_t i = 0; i < ring.size() && ring.size() > 4; ++i) {
      const auto corner = [&](std::size_t k) -> I2COORD& { return ring[(i + k) % ring.size()]; };
      I2COORD &foot_a = corner(0), &foot_b = corner(3);
      const I2COORD floor_a = corner(1), floor_b = corner(2);
      const bool opens_down = floor_a.y < foot_a.y && floor_b.x > floor_a.x && foot_b.y > floor_b.y;
      const bool opens_up = floor_a.y > foot_a.y && floor_b.x < floor_a.x && foot_b.y < floor_b.y;
      if (!opens_down && !opens_up) continue;
      filled = any_filled = true;
      // With both feet on one row the whole notch goes. Otherwise (2,10) (2,4) (6,4) (6,8) is
      // filled up to row 8: the second foot moves to (2,8) and the two floor corners go.
      if (foot_a.y == foot_b.y) {
        point_ring_remove(ring, static_cast<i32>(i), 4);
        continue;
      }
      // Filled up to the foot that is nearer to the floor, which moves across to the other side.
      const bool b_is_nearer = opens_down ? foot_b.y < foot_a.y : foot_b.y > foot_a.y;
      (b_is_nearer ? foot_b.x : foot_a.x) = b_is_nearer ? foot_a.x : foot_b.x;
      point_ring_remove(ring, static_cast<i32>(i + 1), 2);
    }
  }
  if (!any_filled) return;
  std::vector<I2COORD> vectors(ring.size());
  for (std::size_t i = 0; i < ring.size(); ++i) vectors[i] = ring[(i + 1) % ring.size()] - ring[i];
  vect_set_points(polygon, ring.front(), std::move(vectors));
}

void point_ring_remove(std::vector<I2COORD>& ring, i32 start, i32 n) {
  const auto count = static_cast<i32>(ring.size());
  n = std::clamp(n, 0, count);
  if (n == 0) return;
  const i32 first = (start % count + count) % count;
  const i32 wrapped = std::max(first + n - count, 0);  // so many from the front
  // The tail goes first, as erasing at the front would shift its indices. From index 5 of 6
  // points, n = 4 takes one at the end and three at the front.
  ring.erase(ring.begin() + first, ring.begin() + first + n - wrapped);
  ring.erase(ring.begin(), ring.begin() + wrapped);
}

}  // namespace zenk
