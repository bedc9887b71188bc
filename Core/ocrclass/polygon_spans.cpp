/*
 * Cuts a polygon with one pixel row or column and returns the sorted places where its edges cross,
 * two for each run inside. One template serves both directions through an axis type that swaps the
 * coordinates. Outline and children write into one buffer, which is cleared on each call.
 */
#include "Core/ocrclass/polygon_spans.h"

#include <algorithm>

#include "Core/ocrclass/vector_polygon.h"

namespace zenk {

namespace {

// Which coordinate numbers the lines (`across`), and which one runs along them.
struct ROW_AXIS {
  static i32 across(I2COORD p) { return p.y; }
  static i32 along(I2COORD p) { return p.x; }
};
struct COLUMN_AXIS {
  static i32 across(I2COORD p) { return p.x; }
  static i32 along(I2COORD p) { return p.y; }
};

// Adds where the polygon's edges cross the middle of the line.
template <class AXIS>
void add_crossings(const POLY_VECT& polygon, i32 line, std::vector<i16>& crossings) {
  if (line < AXIS::across(polygon.box.top_left()) || line >= AXIS::across(polygon.box.bottom_right())) return;
  i32 across = AXIS::across(polygon.start), along = AXIS::along(polygon.start);
  for (const I2COORD v : polygon.points) {
    const i32 da = AXIS::across(v), dl = AXIS::along(v);
    const i32 end = across + da;
    // Half open, so a corner where the outline passes on through the line counts once, and an edge
    // with da = 0 never reaches the division.
    if ((across <= line && line < end) || (end <= line && line < across)) {
      const f32 middle = static_cast<f32>(line - across) + 0.5f;
      const f32 at = middle * static_cast<f32>(dl) / static_cast<f32>(da) + static_cast<f32>(along) + 0.5f;
      crossings.push_back(clamp_i16(static_cast<i32>(at)));
    }
    across = end;
    along += dl;
  }
}

}  // namespace

template <class AXIS>
std::span<const i16> POLY_SPAN_MAP::spans(i32 line) {
  crossings_.clear();
  if (!polygon_ || line < AXIS::across(polygon_->box.top_left()) || line >= AXIS::across(polygon_->box.bottom_right()))
    return {};
  add_crossings<AXIS>(*polygon_, line, crossings_);
  if (with_children_) {
    for (const POLY_BASE* child : polygon_->children) {
      const POLY_VECT* polygon = as_polygon(child);
      if (!polygon) break;
      add_crossings<AXIS>(*polygon, line, crossings_);
    }
  }
  // An outline at 10 and 50 with a hole at 20 and 30 sorts to the runs 10 to 20 and 30 to 50.
  std::sort(crossings_.begin(), crossings_.end());
  return {crossings_.data(), crossings_.size() / 2 * 2};
}

std::span<const i16> POLY_SPAN_MAP::row(i32 y) { return spans<ROW_AXIS>(y); }
std::span<const i16> POLY_SPAN_MAP::column(i32 x) { return spans<COLUMN_AXIS>(x); }

}  // namespace zenk
