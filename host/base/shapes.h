// Areas made of rectangles: united, cut and compared.
#pragma once

#include <span>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

// A set of pixels, as disjoint rectangles: bands from top to bottom, in a band from left to right. Bands that touch and
// have the same spans are one, so equal areas have equal rectangles. Each operation costs as much as both sides have
// rectangles.
class SSFT_Shape {
 public:
  SSFT_Shape() = default;
  explicit SSFT_Shape(const tagRECT& rect) { Insert(rect); }
  explicit SSFT_Shape(std::span<const tagRECT> rects);  // in any order, also with common pixels; O(n log n)

  // Empty rectangles change nothing.
  void Insert(const tagRECT& rect);
  void Union(const SSFT_Shape& other);
  void InterSection(const SSFT_Shape& other);
  void Remove(const SSFT_Shape& other);
  void Remove(const tagRECT& rect) { Remove(SSFT_Shape(rect)); }

  bool IsEmpty() const { return rects_.empty(); }
  bool IsIntersect(const tagRECT& rect) const;
  bool IsIntersect(const SSFT_Shape& other) const;
  bool IsContain(const tagRECT& rect) const;
  bool IsContain(const SSFT_Shape& other) const;
  const std::vector<tagRECT>& GetRectArray() const { return rects_; }
  int GetRectCount() const { return static_cast<int>(rects_.size()); }
  tagRECT GetBoundRectangle() const;  // all zero for an empty shape

  // Whether one outline without holes goes around it that every row meets twice: one rectangle below the other, and
  // each touches the next.
  bool IsPizzaBox() const;

  bool operator==(const SSFT_Shape&) const = default;

 private:
  std::vector<tagRECT> rects_;
};

}  // namespace zenk
