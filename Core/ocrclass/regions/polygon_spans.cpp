/*
 * Finds where a polygon's edges cross the middle of a row or column, and returns the sorted
 * crossings in pairs. The first four lines read inside the box go through all edges. From the
 * fifth on, the edges are sorted once and swept, until another polygon is attached or the reading
 * changes between rows and columns.
 */
#include "Core/ocrclass/regions/polygon_spans.h"

#include <algorithm>
#include <cstdint>
#include <type_traits>

#include "Core/ocrclass/records/vector_polygon.h"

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

}  // namespace

// Where the edge crosses the middle of a line.
i16 POLY_SPAN_MAP::EDGE::at(i32 line) const {
  // Holds for either direction of the edge: from (10,0) to (20,10) or back, row 3 gives 14.
  const f32 middle = static_cast<f32>(line - across) + 0.5f;
  return clamp_i16(static_cast<i32>(middle * static_cast<f32>(d_along) / static_cast<f32>(d_across) +
                                    static_cast<f32>(along) + 0.5f));
}

template <class AXIS, class ADD>
void POLY_SPAN_MAP::each_edge(ADD&& add) const {
  const auto add_polygon = [&add](const POLY_VECT& polygon) {
    i32 across = AXIS::across(polygon.start), along = AXIS::along(polygon.start);
    for (const I2COORD v : polygon.points) {
      const i32 da = AXIS::across(v), dl = AXIS::along(v);
      // An edge along the lines crosses none of them, and `at` would divide by zero. It still
      // moves the running position below.
      if (da != 0)
        add(EDGE{static_cast<i16>(std::min(across, across + da)), static_cast<i16>(std::max(across, across + da)),
                 static_cast<i16>(across), static_cast<i16>(along), da, dl});
      across += da;
      along += dl;
    }
  };
  add_polygon(*polygon_);
  if (!with_children_) return;
  for (const POLY_BASE* child : polygon_->children) {
    const POLY_VECT* polygon = as_polygon(child);
    if (!polygon) break;
    add_polygon(*polygon);
  }
}

template <class AXIS>
std::span<const i16> POLY_SPAN_MAP::spans(i32 line) {
  constexpr bool IS_ROW = std::is_same_v<AXIS, ROW_AXIS>;
  constexpr i32 FEW = 4;
  crossings_.clear();
  if (!polygon_ || line < AXIS::across(polygon_->box.top_left()) || line >= AXIS::across(polygon_->box.bottom_right()))
    return {};
  if (has_rows_ != IS_ROW) has_rows_ = IS_ROW, lines_read_ = 0;
  if (lines_read_ < FEW) {
    ++lines_read_;
    each_edge<AXIS>([&](const EDGE& edge) {
      if (edge.first <= line && line < edge.end) crossings_.push_back(edge.at(line));
    });
  } else {
    if (lines_read_ == FEW) {
      ++lines_read_;
      edges_.clear();
      each_edge<AXIS>([this](const EDGE& edge) { edges_.push_back(edge); });
      std::ranges::sort(edges_, {}, &EDGE::first);
      // Greater than any line of the box, so the sweep drops old open edges and starts from the
      // first one.
      last_line_ = INT32_MAX;
    }
    sweep_to(line);
  }
  std::sort(crossings_.begin(), crossings_.end());
  // An odd last crossing has no partner and is left out. An outline from 0 to 10 with a hole from
  // 3 to 6 gives the runs 0 to 3 and 6 to 10.
  return {crossings_.data(), crossings_.size() / 2 * 2};
}

void POLY_SPAN_MAP::sweep_to(i32 line) {
  if (line < last_line_) open_.clear(), next_edge_ = 0;
  last_line_ = line;
  for (; next_edge_ < edges_.size() && edges_[next_edge_].first <= line; ++next_edge_)
    open_.push_back(edges_[next_edge_]);
  // Comes after the adding, since an edge may begin and end within lines that were skipped.
  std::erase_if(open_, [line](const EDGE& edge) { return edge.end <= line; });
  for (const EDGE& edge : open_) crossings_.push_back(edge.at(line));
}

std::span<const i16> POLY_SPAN_MAP::row(i32 y) { return spans<ROW_AXIS>(y); }
std::span<const i16> POLY_SPAN_MAP::column(i32 x) { return spans<COLUMN_AXIS>(x); }

}  // namespace zenk
