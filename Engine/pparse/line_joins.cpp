#include "Engine/pparse/line_joins.h"

#include <algorithm>

#include "Engine/pparse/text_line_views.h"

namespace zenk {

bool close_over_lines(const CL_SET& set, I2BOX& area, i32 max_width, i32 max_height) {
  const auto fits = [&] { return area.width() <= max_width && area.height() <= max_height; };
  for (bool grown = true; grown && fits();) {
    grown = false;
    // The walk goes on with the area as it has grown.
    for_each_line_in(set, 0, area, [&](const CL_LINE& line) {
      if (area.contains(line.box)) return true;
      area |= line.box;
      grown = true;
      return fits();
    });
  }
  return fits();
}

bool collect_lines_inside(const CL_SET& set, const I2BOX& area, std::vector<CL_LINE*>& inside) {
  inside.clear();
  bool closed = true;
  for_each_line_in(set, 0, area, [&](CL_LINE& line) {
    inside.push_back(&line);
    return closed = area.contains(line.box);
  });
  return closed;
}

void absorb_lines(CL_SET& set, CL_LINE& line, std::span<CL_LINE* const> others) {
  I2BOX box = line.box;
  std::vector<CL_CHAR*> chars;
  for (CL_LINE* other : others) {
    if (other == &line) continue;
    box |= other->box;
    other->flags |= CL_MERGED;
    for (CL_CHAR* character : other->chars) character->line = &line;
    chars.insert(chars.end(), other->chars.begin(), other->chars.end());
    other->chars.clear();
  }
  // Newcomers go before characters with the same left edge.
  chars.insert(chars.end(), line.chars.begin(), line.chars.end());
  std::ranges::stable_sort(chars, {}, [](const CL_CHAR* character) { return character->box.x0; });
  line.chars.swap(chars);
  line_set_box(set, line, box);
  line_size_unit(line);
}

void join_lines(CL_SET& set, CL_LINE& line, std::span<CL_LINE* const> others) {
  CL_LINE* lowest = &line;
  for (CL_LINE* other : others)
    if (lowest->box.y1 < other->box.y1) lowest = other;
  std::vector<CL_LINE*> all(others.begin(), others.end());
  all.push_back(&line);
  absorb_lines(set, *lowest, all);
}

i32 end_merge(CL_SET& set, i32 joins, const INT_THRESHOLD& display, const char* title) {
  if (joins == 0) return 0;
  compact_lines(set);
  sort_lines_by_bottom(set);
  if (display) show_clump_lines(title, set);
  return joins;
}

}  // namespace zenk
