#include "Core/ocrclass/line_clusters.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace zenk {

namespace {

i32 way_along(const EDGE_SEGMENT& segment, DIRECTION d) {
  return place_along(segment.end, d) - place_along(segment.start, d);
}

}  // namespace

i32 compare_line_offset(const LINE_SEGMENT& a, const LINE_SEGMENT& b) {
  return a.offset < b.offset ? -1 : a.offset > b.offset;
}

void line_measure(LINE_SEGMENT& line) {
  const EDGE_SEGMENT &first = line.segments.front(), &last = line.segments.back();
  line.start = first.start;
  line.fitted_start = first.fitted_start;
  line.end = last.end;
  line.fitted_end = last.fitted_end;
  line.box = {};
  line.length = 0;
  f64 offsets = 0;
  for (EDGE_SEGMENT& segment : line.segments) {
    const i32 length = std::abs(way_along(segment, line.direction));
    segment.line = &line;
    line.box |= I2BOX(segment.start, segment.end);
    line.length += length;
    offsets += static_cast<f64>(length) * segment.offset;
  }
  if (line.length > 0) line.offset = static_cast<f32>(offsets / line.length);
  const i32 span = place_along(line.end, line.direction) - place_along(line.start, line.direction);
  line.fill = span != 0 ? static_cast<f32>(line.length) / static_cast<f32>(span) : 0;
}

void line_signed_length(LINE_SEGMENT& line) {
  line.length = 0;
  for (const EDGE_SEGMENT& segment : line.segments) line.length += way_along(segment, line.direction);
}

void merge_line_segments(LINE_SEGMENT& line, LINE_SEGMENT& other) {
  const auto middle = static_cast<std::ptrdiff_t>(line.segments.size());
  line.segments.insert(line.segments.end(), other.segments.begin(), other.segments.end());
  other.segments.clear();
  std::inplace_merge(line.segments.begin(), line.segments.begin() + middle, line.segments.end(),
                     [d = line.direction](const EDGE_SEGMENT& a, const EDGE_SEGMENT& b) {
                       return place_along(a.start, d) < place_along(b.start, d);
                     });
  if (!line.segments.empty()) line_measure(line);
}

void line_add_edge_segment(LINE_SEGMENT& line, const EDGE_SEGMENT& segment) {
  const auto behind = std::upper_bound(line.segments.begin(), line.segments.end(), segment,
                                       [d = line.direction](const EDGE_SEGMENT& a, const EDGE_SEGMENT& b) {
                                         return place_along(a.start, d) < place_along(b.start, d);
                                       });
  line.segments.insert(behind, segment);
  line_measure(line);
}

void line_drop_edge_segment(LINE_SEGMENT& line, std::size_t index) {
  if (line.segments.size() < 2) return;
  line.segments.erase(line.segments.begin() + static_cast<std::ptrdiff_t>(index));
  line_measure(line);
}

void drop_empty_edge_segments(LINE_SEGMENT& line) {
  std::erase_if(line.segments, [](const EDGE_SEGMENT& segment) { return segment.start == segment.end; });
}

std::unique_ptr<LINE_SEGMENT> split_line_at(LINE_SEGMENT& line, std::size_t index) {
  const auto cut = line.segments.begin() + static_cast<std::ptrdiff_t>(index);
  auto behind = std::make_unique<LINE_SEGMENT>();
  behind->direction = line.direction;
  behind->own = line.own;
  behind->segments.assign(cut, line.segments.end());
  line.segments.erase(cut, line.segments.end());
  line_measure(line);
  line_measure(*behind);
  return behind;
}

}  // namespace zenk
