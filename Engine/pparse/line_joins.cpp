/*
 * Grows an area until its edge cuts no line, gathers the lines inside an area, and joins groups of
 * lines into one. Joining moves the characters into the line that stays and marks the others as
 * merged; end_merge then restores the order by bottom, if anything was joined.
 */
#include "Engine/pparse/line_joins.h"

#include <algorithm>
#include <ranges>

namespace zenk {

bool close_over_lines(const CL_SET& set, I2BOX& area, i32 max_width, i32 max_height) {
  const auto fits = [&] { return area.width() <= max_width && area.height() <= max_height; };
  // Repeats until a whole walk adds nothing, since the grown area may cut lines passed by before.
  // Over the limits it stops early and leaves the area partly grown.
  for (bool grown = true; grown && fits();) {
    grown = false;
    // The walk goes on with the area as it has grown.
    set.line_boxes.for_each_cut(area, [&](i32 place) {
      area |= set.line(place).box;
      grown = true;
      return fits();
    });
  }
  set.looked_at |= area;
  return fits();
}

bool collect_lines_inside(const CL_SET& set, const I2BOX& area, std::vector<CL_LINE*>& inside) {
  inside.clear();
  bool closed = true;
  set.looked_at |= area;
  set.line_boxes.for_each_cut(area, [&closed](i32) { return closed = false; });
  if (!closed) return false;
  for_each_line_in(set, area, [&](CL_LINE& line) { inside.push_back(&line); });
  std::ranges::sort(inside, {}, [](const CL_LINE* line) { return line->rank; });
  return true;
}

void absorb_lines(CL_SET& set, CL_LINE& line, std::span<CL_LINE* const> others) {
  I2BOX box = line.box;
  for (CL_LINE* other : others | std::views::reverse) {  // so that the characters of the first one come first
    if (other == &line) continue;
    box |= other->box;
    line_set_merged(set, *other);
    merge_char_lists(line, *other);
    set.agenda.absorbed(*other, line);
  }
  line.size_unit = -1;
  line_set_box(set, line, box);
  set.agenda.changed(line);
}

// The line that reaches lowest stays, so this may not be `line` itself. The union's bottom is then
// its own, and its place in an order by bottom still holds.
void join_lines(CL_SET& set, CL_LINE& line, std::span<CL_LINE* const> others) {
  CL_LINE* lowest = &line;
  for (CL_LINE* other : others)
    if (lowest->box.y1 < other->box.y1) lowest = other;
  std::vector<CL_LINE*> all(others.begin(), others.end());
  // Without this, `line` would be left out when another one stays; absorb_lines skips the one that
  // stays.
  if (std::ranges::find(all, &line) == all.end()) all.push_back(&line);
  absorb_lines(set, *lowest, all);
}

i32 end_merge(CL_SET& set, i32 joins, const INT_THRESHOLD& display, const char* title) {
  if (joins == 0) return 0;
  sort_lines_by_bottom(set);
  if (display) show_clump_lines(title, set);
  return joins;
}

}  // namespace zenk
