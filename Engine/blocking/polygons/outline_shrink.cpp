/*
 * Pulls the horizontal sides of a region's outline inwards until they meet a child of the region
 * or come next to an opposite side. Each pass copies the corners out of the region, moves the
 * sides one after the other, and rebuilds an outline from the result. Later sides in a pass
 * already see the corners that earlier ones have moved. The region itself changes only when the
 * rebuilt outline passes its check.
 */
#include "Engine/blocking/polygons/outline_shrink.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "Engine/blocking/polygons/block_boxes.h"

namespace zenk {

namespace {

class Shrinking {
 public:
  explicit Shrinking(const POLY_REGN& region) : region_(region), box_(region.box) {
    for_each_vector(region, [this](i32 x, i32 y, I2COORD) {
      corners_.push_back({static_cast<i16>(x), static_cast<i16>(y)});
    });
  }

  void run() {
    // The winding tells the two kinds apart: y grows downwards, upper sides run from right to left
    // and lower ones from left to right. Vertical sides have dx = 0 and only stretch or shorten
    // with their ends.
    for (std::size_t i = 0; i < corners_.size(); ++i) {
      const i32 dx = at(i + 1).x - at(i).x;
      if (dx < 0) move_side<UPPER>(i);
      if (dx > 0) move_side<LOWER>(i);
    }
  }
  const std::vector<I2COORD>& corners() const { return corners_; }

 private:
  // Written for upper sides, which move down; of lower ones all heights are negative.
  enum SIDE : i32 { UPPER = 1, LOWER = -1 };

  I2COORD& at(std::size_t i) { return corners_[i % corners_.size()]; }

  // With heights multiplied by S, inwards means a larger value for both kinds, so one comparison
  // serves both. A side with nothing before it gets target == end and stays where it is.
  template <SIDE S>
  void move_side(std::size_t i) {
    const std::size_t n = corners_.size();
    I2COORD &from = at(i), &to = at(i + 1);
    const i32 row = S * from.y, end = S == UPPER ? box_.y1 : -box_.y0;
    const I2BOX band = S == UPPER ? I2BOX(to.x, from.y, from.x, box_.y1) : I2BOX(from.x, box_.y0, to.x, from.y);
    i32 target = std::min(facing_side<S>(i, row, end), content<S>(band, end));
    if (target <= row || target >= end) return;
    const i32 before = S * at(i + n - 1).y, after = S * at(i + 2).y;
    // The side may not pass both neighbours. From row 10 with neighbours ending at 30 and 50, a
    // target of 70 becomes 50, level with one of them; with neighbours at 0 and 5 it becomes 5,
    // which is behind the side, so nothing moves.
    if (target >= before && target >= after) target = std::max(before, after);
    if (target > row) from.y = to.y = clamp_i16(S * target);
  }

  // One pixel before the first side that runs the other way, over either end of this one.
  template <SIDE S>
  i32 facing_side(std::size_t i, i32 row, i32 end) {
    // Starts at i + 2, since the side itself and the vertical one after it cannot face it.
    for (std::size_t k = i + 2; k < i + corners_.size(); ++k) {
      const I2COORD a = at(k), b = at(k + 1);
      const bool faces = S * (b.x - a.x) > 0 && S * a.y > row;
      const i32 lo = std::min(a.x, b.x), hi = std::max(a.x, b.x);
      const auto is_over = [&](I2COORD p) { return lo <= p.x && p.x <= hi; };
      if (faces && (is_over(at(i)) || is_over(at(i + 1)))) end = std::min(end, S * a.y - 1);
    }
    return end;
  }

  template <SIDE S>
  i32 content(const I2BOX& band, i32 end) const {
    for (const POLY_BASE* child : region_.children) {
      const I2BOX& box = child->box;
      if (!box.overlaps(band) || (S == UPPER ? box.y0 : -box.y1) >= end) continue;
      I2BOX inside = box;
      // A child that sticks out of the band sideways counts only with its part inside, or
      // something high up beside the band would stop the side too early.
      if (box.x0 < band.x0 || box.x1 > band.x1) {
        if (const POLY_STEP* outline = as_outline(child)) {
          inside = I2BOX();
          outline_y_extent_in_xrange(*outline, band.x0 + 1, band.x1 - 1, inside);
          if (inside.y0 > inside.y1) continue;
        } else if (const POLY_VECT* polygon = as_polygon(child)) {
          inside = band;
          vect_trim_box_to_edges(*polygon, inside, S == UPPER ? BOX_EDGE::TOP : BOX_EDGE::BOTTOM);
        }
      }
      end = std::min<i32>(end, S == UPPER ? inside.y0 : -inside.y1);
    }
    return end;
  }

  const POLY_REGN& region_;
  const I2BOX box_;
  std::vector<I2COORD> corners_;
};

}  // namespace

void shrink_outline_to_content(POLY_REGN& region) {
  // The first pass always runs; another follows only if the last one left fewer points, so the
  // loop must end.
  for (std::size_t before = region.points.size() + 1; region.points.size() < before && !region.points.empty();) {
    before = region.points.size();
    Shrinking shrinking(region);
    shrinking.run();
    const std::vector<I2COORD>& corners = shrinking.corners();
    std::vector<I2COORD> vectors(corners.size());
    for (std::size_t i = 0; i < corners.size(); ++i) vectors[i] = corners[(i + 1) % corners.size()] - corners[i];
    POLY_VECT outline;
    vect_set_points(outline, corners.front(), vectors);
    // Leaves the region with the outline of the last pass that was accepted.
    if (outline.points.empty() || vect_check_outline(outline) != OUTLINE_SIMPLE) return;
    set_region_outline(region, outline);
  }
}

}  // namespace zenk
