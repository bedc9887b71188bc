// Points, boxes and colours in page coordinates.
//
// x grows to the right, y downwards. Boxes are half open: x1 and y1 lie one past the last pixel, so width = x1 - x0.
// Coordinates are 16 bits wide; arithmetic runs in 32 bits and box results are clamped on the way back.
#pragma once

#include <algorithm>

#include "host/base/types.h"

namespace zenk {

constexpr i16 clamp_i16(i32 value) { return static_cast<i16>(std::clamp(value, -32768, 32767)); }

struct I2COORD {
  i16 x = 0, y = 0;

  // Both numbers in one word, x in the low half.
  constexpr u32 packed() const { return static_cast<u16>(x) | static_cast<u32>(static_cast<u16>(y)) << 16; }

  // Results keep their low 16 bits.
  constexpr I2COORD operator+(I2COORD b) const { return {static_cast<i16>(x + b.x), static_cast<i16>(y + b.y)}; }
  constexpr I2COORD operator-(I2COORD b) const { return {static_cast<i16>(x - b.x), static_cast<i16>(y - b.y)}; }
  constexpr I2COORD operator+() const { return *this; }
  constexpr I2COORD operator-() const { return {static_cast<i16>(-x), static_cast<i16>(-y)}; }
  constexpr I2COORD& operator+=(I2COORD b) { return *this = *this + b; }
  constexpr I2COORD& operator-=(I2COORD b) { return *this = *this - b; }
  constexpr I2COORD& operator*=(i32 n) { return *this = {static_cast<i16>(x * n), static_cast<i16>(y * n)}; }
  constexpr I2COORD& operator/=(i32 n) { return *this = {static_cast<i16>(x / n), static_cast<i16>(y / n)}; }
  constexpr bool operator==(const I2COORD&) const = default;

  // Quarter turns within a page; `extent` is the page's size before the turn. Right is clockwise.
  constexpr I2COORD rotate_right(I2COORD extent) const { return {static_cast<i16>(extent.y - y), x}; }
  constexpr I2COORD rotate_left(I2COORD extent) const { return {y, static_cast<i16>(extent.x - x)}; }
};

struct F4COORD {
  f32 x = 0, y = 0;

  constexpr F4COORD operator+(F4COORD b) const { return {x + b.x, y + b.y}; }
  constexpr F4COORD operator-(F4COORD b) const { return {x - b.x, y - b.y}; }
  constexpr F4COORD& operator+=(F4COORD b) { return *this = *this + b; }
  constexpr F4COORD operator*(f64 n) const { return {static_cast<f32>(x * n), static_cast<f32>(y * n)}; }
  constexpr bool operator==(const F4COORD&) const = default;

  constexpr F4COORD rotate_right(I2COORD extent) const { return {static_cast<f32>(extent.y) - y, x}; }
  constexpr F4COORD rotate_left(I2COORD extent) const { return {y, static_cast<f32>(extent.x) - x}; }
};

constexpr f64 dot(F4COORD a, F4COORD b) { return static_cast<f64>(a.x) * b.x + static_cast<f64>(a.y) * b.y; }
constexpr f64 cross(F4COORD a, F4COORD b) { return static_cast<f64>(a.x) * b.y - static_cast<f64>(a.y) * b.x; }

// The default box is empty and gives way in a union. A box of width 0 is no such box: it still counts.
struct I2BOX {
  i16 x0 = 32767, y0 = 32767, x1 = -32767, y1 = -32767;

  constexpr I2BOX() = default;
  constexpr I2BOX(i32 left, i32 top, i32 right, i32 bottom)
      : x0(clamp_i16(left)), y0(clamp_i16(top)), x1(clamp_i16(right)), y1(clamp_i16(bottom)) {}
  constexpr I2BOX(I2COORD a, I2COORD b)
      : x0(std::min(a.x, b.x)), y0(std::min(a.y, b.y)), x1(std::max(a.x, b.x)), y1(std::max(a.y, b.y)) {}

  constexpr i32 width() const { return x1 - x0; }
  constexpr i32 height() const { return y1 - y0; }
  constexpr I2COORD top_left() const { return {x0, y0}; }
  constexpr I2COORD top_right() const { return {x1, y0}; }
  constexpr I2COORD bottom_left() const { return {x0, y1}; }
  constexpr I2COORD bottom_right() const { return {x1, y1}; }
  constexpr bool operator==(const I2BOX&) const = default;

  constexpr I2BOX& operator|=(const I2BOX& b) {
    x0 = std::min(x0, b.x0), y0 = std::min(y0, b.y0), x1 = std::max(x1, b.x1), y1 = std::max(y1, b.y1);
    return *this;
  }
  constexpr I2BOX& operator|=(I2COORD p) { return *this |= I2BOX(p, p); }

  constexpr bool is_empty() const { return x0 >= x1 || y0 >= y1; }
  // Equal boxes contain each other.
  constexpr bool contains(const I2BOX& b) const { return x0 <= b.x0 && y0 <= b.y0 && b.x1 <= x1 && b.y1 <= y1; }
  // Both edges belong to the box: outline points run along the far edge.
  constexpr bool contains(I2COORD p) const { return x0 <= p.x && p.x <= x1 && y0 <= p.y && p.y <= y1; }
  // Boxes that only share an edge, or have no width, do not overlap.
  constexpr bool overlaps(const I2BOX& b) const { return h_overlap(b) > 0 && v_overlap(b) > 0; }
  // Common length on one axis; negative: minus the gap.
  constexpr i32 h_overlap(const I2BOX& b) const { return std::min(x1, b.x1) - std::max(x0, b.x0); }
  constexpr i32 v_overlap(const I2BOX& b) const { return std::min(y1, b.y1) - std::max(y0, b.y0); }

  constexpr void outset(i32 dx, i32 dy) { *this = I2BOX(x0 - dx, y0 - dy, x1 + dx, y1 + dy); }
  constexpr void outset(i32 n) { outset(n, n); }
  constexpr void shift(i32 dx, i32 dy) { *this = I2BOX(x0 + dx, y0 + dy, x1 + dx, y1 + dy); }

  constexpr I2BOX rotate_right(I2COORD extent) const { return {extent.y - y1, x0, extent.y - y0, x1}; }
  constexpr I2BOX rotate_left(I2COORD extent) const { return {y0, extent.x - x1, y1, extent.x - x0}; }
};

constexpr i32 I2BOX_v_overlap(const I2BOX& a, const I2BOX& b) { return a.v_overlap(b); }
constexpr bool I2BOX_touches(const I2BOX& a, const I2BOX& b) { return a.h_overlap(b) >= 0 && a.v_overlap(b) >= 0; }
// 0 when the boxes touch, else the larger gap of the two axes.
constexpr i32 I2BOX_distance(const I2BOX& a, const I2BOX& b) {
  return std::max(0, std::max(-a.h_overlap(b), -a.v_overlap(b)));
}

struct RGB8 {
  u8 r = 0, g = 0, b = 0;
  constexpr bool operator==(const RGB8&) const = default;
};

// The host's rectangle; right and bottom are exclusive.
struct tagRECT {
  i32 left = 0, top = 0, right = 0, bottom = 0;

  constexpr i32 width() const { return right - left; }
  constexpr i32 height() const { return bottom - top; }
  constexpr bool is_empty() const { return left >= right || top >= bottom; }
  constexpr bool operator==(const tagRECT&) const = default;
};
static_assert(sizeof(tagRECT) == 16);

constexpr tagRECT intersection(const tagRECT& a, const tagRECT& b) {
  return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}
constexpr tagRECT united(const tagRECT& a, const tagRECT& b) {
  return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
}
constexpr tagRECT to_rect(const I2BOX& b) { return {b.x0, b.y0, b.x1, b.y1}; }
constexpr I2BOX to_box(const tagRECT& r) { return {r.left, r.top, r.right, r.bottom}; }

// Sizes, and pairs of resolutions (x, y).
struct tagSIZE {
  i32 cx = 0, cy = 0;
  constexpr bool operator==(const tagSIZE&) const = default;
};

}  // namespace zenk
