// Finds the straight edges in a chain code, and how they slope on this part of the page.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "Core/ocrclass/rule_edges/line_segments.h"
#include "Core/ocrclass/rule_edges/line_work_record.h"

namespace zenk {

// By direction.
using EDGE_LISTS = std::array<std::vector<EDGE_SEGMENT>, 4>;

// The outlines are numbered in their order. Short edges far from any long one are left out: letters have little else.
void extract_edge_segments(const LINE_WORK_RECORD& work, std::span<POLY_STEP* const> outlines, EDGE_LISTS& segments);

// Fills the skew tables within the area from its long segments. Then turns every segment to the slope of its place, and
// sets its offset.
void estimate_skew_field(LINE_WORK_RECORD& work, const I2BOX& area, EDGE_LISTS& segments);

// The offset of an edge between two points (fitted ones) where the page has that slope.
constexpr f32 edge_offset(DIRECTION d, F4COORD a, F4COORD b, f32 slope) {
  return is_row(d) ? (a.y + b.y - slope * (a.x + b.x)) / 2 : (a.x + b.x - slope * (a.y + b.y)) / 2;
}
// The same with the slope where the edge lies.
f32 edge_offset(const LINE_WORK_RECORD& work, DIRECTION d, F4COORD a, F4COORD b);

}  // namespace zenk
