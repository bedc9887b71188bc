// Measures that may be missing: the one way to points, rows and columns that a letter may not have.
//
// What is computed with a missing measure is missing, too, and no comparison with it holds. A rule says when a letter
// is refused, so one that asks for a point behind the last refuses nothing.
#pragma once

#include <compare>
#include <concepts>

#include "Engine/classifiers/glyphs/glyph_views.h"

namespace zenk {

class MEASURE {
 public:
  constexpr MEASURE() = default;  // missing
  constexpr explicit MEASURE(i32 value) : value_(value), is_known_(true) {}
  constexpr bool is_known() const { return is_known_; }
  constexpr operator i32() const { return value_; }  // 0 when missing: a row, column and point that every letter has

 private:
  i32 value_ = 0;
  bool is_known_ = false;
};

// A MEASURE and another, or a plain number.
template <class A, class B>
concept MEASURES = (std::same_as<A, MEASURE> && std::convertible_to<B, i32>) ||
                   (std::same_as<B, MEASURE> && std::same_as<A, i32>);

constexpr bool are_known(i32, MEASURE b) { return b.is_known(); }
constexpr bool are_known(MEASURE a, i32) { return a.is_known(); }
constexpr bool are_known(MEASURE a, MEASURE b) { return a.is_known() && b.is_known(); }

template <class A, class B>
requires MEASURES<A, B>
constexpr std::partial_ordering operator<=>(A a, B b) {
  return are_known(a, b) ? static_cast<i32>(a) <=> static_cast<i32>(b) : std::partial_ordering::unordered;
}
template <class A, class B>
requires MEASURES<A, B>
constexpr bool operator==(A a, B b) { return (a <=> b) == 0; }
template <class A, class B>
requires MEASURES<A, B>
constexpr bool operator!=(A a, B b) { return a < b || a > b; }

template <class A, class B>
requires MEASURES<A, B>
constexpr MEASURE operator+(A a, B b) {
  return are_known(a, b) ? MEASURE(static_cast<i32>(a) + static_cast<i32>(b)) : MEASURE();
}
template <class A, class B>
requires MEASURES<A, B>
constexpr MEASURE operator-(A a, B b) {
  return are_known(a, b) ? MEASURE(static_cast<i32>(a) - static_cast<i32>(b)) : MEASURE();
}
template <class A, class B>
requires MEASURES<A, B>
constexpr MEASURE operator*(A a, B b) {
  return are_known(a, b) ? MEASURE(static_cast<i32>(a) * static_cast<i32>(b)) : MEASURE();
}
template <class A, class B>
requires MEASURES<A, B>
constexpr MEASURE operator/(A a, B b) {  // missing when b is 0
  return are_known(a, b) && b != 0 ? MEASURE(static_cast<i32>(a) / static_cast<i32>(b)) : MEASURE();
}
constexpr MEASURE operator-(MEASURE a) { return 0 - a; }
constexpr MEASURE abs(MEASURE a) { return a < 0 ? -a : a; }

template <class A, class B>
requires MEASURES<A, B> MEASURE percent_of(A a, B b) {
  return are_known(a, b) ? MEASURE(percent_of(static_cast<i32>(a), static_cast<i32>(b))) : MEASURE();
}

// --- What a letter may not have ---

// A point of a chain and the piece behind it.
struct POINT {
  MEASURE x, y, dx, dy, angle, turn;
};
inline POINT point_of(const POINT_CHAIN& c, i32 k) {
  if (!c.has(k)) return {};
  return {MEASURE(c.x[k]),  MEASURE(c.y[k]),     MEASURE(c.dx[k]),
          MEASURE(c.dy[k]), MEASURE(c.angle[k]), MEASURE(c.turn[k])};
}
// White pixels in front of a row's ink, ink in a row.
inline MEASURE depth_of(const EDGE_PROFILE& side, i32 row) {
  return row >= 0 && row < side.count ? MEASURE(side.sample[row]) : MEASURE();
}
inline MEASURE ink_of(const INK_PROFILE& ink, i32 row) {
  return row >= 0 && row < ink.count ? MEASURE(ink.sample[row]) : MEASURE();
}
// Strokes that a row cuts; outside of the letter is paper.
inline i32 runs_of(const RUN_PROFILE& runs, i32 row) { return row >= 0 && row < runs.count ? runs.runs[row] : 0; }

}  // namespace zenk
