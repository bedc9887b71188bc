// One code for rows and columns.
//
// What holds for rows holds for columns with the axes exchanged. Code that serves both takes the axis along which its
// object runs: X for a row, Y for a column. Then box_lo(box, axis) is where it begins, and box_lo(box, across(axis))
// the side that comes first.
#pragma once

#include <algorithm>

#include "host/base/geometry.h"

namespace zenk {

enum class Axis : u8 { X, Y };
constexpr Axis across(Axis axis) { return axis == Axis::X ? Axis::Y : Axis::X; }

constexpr i32 box_lo(const I2BOX& box, Axis axis) { return axis == Axis::X ? box.x0 : box.y0; }
constexpr i32 box_hi(const I2BOX& box, Axis axis) { return axis == Axis::X ? box.x1 : box.y1; }
constexpr i32 box_extent(const I2BOX& box, Axis axis) { return box_hi(box, axis) - box_lo(box, axis); }
// Common length, or minus the gap.
constexpr i32 box_overlap(const I2BOX& a, const I2BOX& b, Axis axis) {
  return std::min(box_hi(a, axis), box_hi(b, axis)) - std::max(box_lo(a, axis), box_lo(b, axis));
}
// A box from its ends along the axis and across it.
constexpr I2BOX axis_box(Axis axis, i32 lo, i32 hi, i32 across_lo, i32 across_hi) {
  return axis == Axis::X ? I2BOX(lo, across_lo, hi, across_hi) : I2BOX(across_lo, lo, across_hi, hi);
}

// The coordinate of a point along the axis, to be read or set.
template <class POINT>
constexpr auto& coordinate(POINT& point, Axis axis) {
  return axis == Axis::X ? point.x : point.y;
}

}  // namespace zenk
