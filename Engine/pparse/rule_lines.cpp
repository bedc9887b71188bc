/*
 * Compares places with the records of rule lines: one function tells whether a stretch runs along
 * a rule of its own direction, the other deletes small outlines around the ends of rules.
 */
#include "Engine/pparse/rule_lines.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace zenk {

bool along_given_rule_line(F4COORD p1, F4COORD p2, const DLIST<ZONE_PART>& lines) {
  const F4COORD way = p2 - p1, middle = (p1 + p2) * 0.5;
  const u32 kind = std::abs(way.x) > std::abs(way.y) ? PART_HORIZONTAL : PART_VERTICAL;
  for (const ZONE_PART* line : lines) {
    const F4COORD along = line->p2 - line->p1;
    const f64 length = std::sqrt(dot(along, along));
    // The cross product divided by the length is the distance of the middle from the rule's line;
    // a thickness of 3 allows up to 4 pixels.
    if (line->kind == kind && length > 0 && std::abs(cross(middle - line->p1, along)) / length <= line->thickness + 1.0)
      return true;
  }
  return false;
}

void drop_blobs_at_line_ends(POLY_LIST& outlines, const DLIST<ZONE_PART>& lines) {
  constexpr f32 NEAR = 4;
  struct End {
    F4COORD point;
    i32 most;  // width and height of a blob there
  };
  std::vector<End> ends;
  // Blobs may measure 8 pixels at thin rules, 13 at one 10 thick.
  for (const ZONE_PART* line : lines)
    for (const F4COORD point : {line->p1, line->p2})
      ends.push_back({point, std::max(8, static_cast<i32>(line->thickness) + 3)});
  std::sort(ends.begin(), ends.end(), [](const End& a, const End& b) { return a.point.x < b.point.x; });
  const auto is_blob = [&](const I2BOX& box) {
    const f32 x = static_cast<f32>(box.x0 + box.x1) / 2, y = static_cast<f32>(box.y0 + box.y1) / 2;
    // The search relies on the ends being sorted by x.
    auto end = std::partition_point(ends.begin(), ends.end(), [&](const End& e) { return e.point.x <= x - NEAR; });
    for (; end != ends.end() && end->point.x < x + NEAR; ++end)
      if (std::abs(y - end->point.y) < NEAR && box.width() <= end->most && box.height() <= end->most) return true;
    return false;
  };
  for (DLIST_ITERATOR<POLY_BASE> at(outlines); *at;) {
    if (is_blob(at->box))
      delete at.remove();
    else
      ++at;
  }
}

}  // namespace zenk
