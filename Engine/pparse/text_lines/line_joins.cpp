/*
 * Closes areas over lines and joins lines for the merge passes. A pass can widen an area, collect
 * what lies in it, and hand that to the joins, which keep line boxes and merged marks up to date
 * through the set's line map.
 */
#include "Engine/pparse/text_lines/line_joins.h"

#include <algorithm>
#include <ranges>

namespace zenk {

bool close_over_lines(const CL_SET& set, I2BOX& area, i32 max_width, i32 max_height) {
  return set.line_map.close(
      area, [](const CL_LINE&) { return true; },
      [=](const I2BOX& grown) { return grown.width() <= max_width && grown.height() <= max_height; });
}

bool collect_lines_inside(const CL_SET& set, const I2BOX& area, std::vector<CL_LINE*>& inside) {
  const auto any = [](const CL_LINE&) { return true; };
  inside.clear();
  // The list is already cleared, so a failed call leaves it empty and not half filled.
  if (set.line_map.any_across(area, any)) return false;
  inside = set.line_map.all(area, any);
  return true;
}

void absorb_lines(CL_SET& set, CL_LINE& line, std::span<CL_LINE* const> others) {
  I2BOX box = line.box;
  for (const CL_LINE* other : others) box |= other->box;
  set.line_map.set_box(line, box);
  line.size_unit = -1;
  for (CL_LINE* other : others | std::views::reverse) {  // so that the characters of the first one come first
    if (other == &line) continue;
    set.line_map.set_merged(*other);
    merge_char_lists(line, *other);
    set.line_map.absorbed(*other, line);
  }
  set.line_map.changed(line);
}

void join_lines(CL_SET& set, CL_LINE& line, std::span<CL_LINE* const> others) {
  CL_LINE* lowest = &line;
  // The joined box ends where the lowest line already ended, so the survivor keeps its place in
  // the order. It need not be `line`; on equal bottoms `line` stays.
  for (CL_LINE* other : others)
    if (lowest->box.y1 < other->box.y1) lowest = other;
  std::vector<CL_LINE*> all(others.begin(), others.end());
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
