/*
 * Finds the skew slope midway between both points, across the given direction, and passes it to
 * the four-argument edge_offset.
 */
#include "Core/ocrclass/edge_segments.h"

namespace zenk {

f32 edge_offset(const LINE_WORK_RECORD& work, DIRECTION d, F4COORD a, F4COORD b) {
  const f32 middle = (place_across(a, d) + place_across(b, d)) / 2;
  return edge_offset(d, a, b, work.skew(is_row(d)).slope_at(middle));
}

}  // namespace zenk
