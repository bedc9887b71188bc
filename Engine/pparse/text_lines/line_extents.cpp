#include "Engine/pparse/text_lines/line_extents.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <vector>

#include "Engine/pparse/text_lines/line_joins.h"
#include "Engine/pparse/text_lines/text_line_views.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// Only such lines have neighbours: the text of others is too small, or no text.
bool has_size(const CL_LINE& line) { return line.size_unit >= 5 && line.size_unit <= 100; }

// How far apart pieces of a line may be.
i32 reach_of(const CL_LINE& line) { return 3 * line.size_unit / 2; }

// Whether two neighbours are pieces of one line: on the same rows, and with text of one size.
bool are_linked(const CL_LINE& line, const CL_LINE& other) {
  const I2BOX &a = line.box, &b = other.box;
  const i32 reach = reach_of(line), same = line.size_unit / 3;
  const auto xline = [](const CL_LINE& l) { return l.xline >= 0 ? l.xline : l.box.y0; };
  const auto baseline = [](const CL_LINE& l) { return l.baseline >= 0 ? l.baseline : l.box.y1; };
  return std::abs(a.y1 - b.y1) < reach && std::abs(a.y0 - b.y0) < reach &&
         std::abs(xline(line) - xline(other)) < same && std::abs(baseline(line) - baseline(other)) < same;
}

// The last line of a row of links. Each begins and ends beyond the one before, so a row has an end.
const CL_LINE& end_of_row(const CL_LINE& line, CL_LINE* CL_LINE::*link) {
  const CL_LINE* at = &line;
  while (at->*link) at = at->*link;
  return *at;
}

// The rows of a line with those of its neighbours above and below, or where there are none near, some space.
I2BOX band_of(const CL_SET& set, const CL_LINE& line) {
  I2BOX band = line.box;
  band.outset(0, line.size_unit);
  if (const CL_LINE* above = find_line_above(set, line, line.size_unit - 1)) band.y0 = above->box.y0;
  if (const CL_LINE* below = find_line_below(set, line, line.size_unit - 1)) band.y1 = below->box.y1;
  return band;
}

// A line's own row may go on as far as lines in its band overlap each other.
void find_extent(const CL_SET& set, CL_LINE& line) {
  if (!line.left_link && !line.right_link) return;
  constexpr i32 LOW_LINE = 30;  // pixels: such lines count whatever their size
  const i32 row_left = end_of_row(line, &CL_LINE::left_link).box.x0;
  const i32 row_right = end_of_row(line, &CL_LINE::right_link).box.x1;
  const i32 tolerance =
      std::max<i32>(line.size_unit / std::max<i32>(clumpline_linesize_div, 1), clumpline_linesize_thr);
  I2BOX area = band_of(set, line);
  const i32 lowest = area.y1;
  for (bool grown = true; grown && (area.x0 > row_left || area.x1 < row_right);) {
    grown = false;
    set.line_map.for_each(area, [&](const CL_LINE& other) {
      const bool counts = other.box.y1 <= lowest &&
                          (std::abs(other.size_unit - line.size_unit) < tolerance || other.box.height() <= LOW_LINE);
      if (!counts || (other.box.x0 >= area.x0 && other.box.x1 <= area.x1)) return;
      area.x0 = std::min(area.x0, other.box.x0);
      area.x1 = std::max(area.x1, other.box.x1);
      grown = true;
    });
  }
  line.extent_left = std::max<i32>(area.x0, row_left);
  line.extent_right = std::min<i32>(area.x1, row_right);
}

// --- Bullets ---

// A single character before a line of text.
struct BULLET {
  CL_LINE* line;
  CL_LINE* text;
  u32 code;
};

std::vector<BULLET> find_bullets(const CL_SET& set) {
  constexpr i32 MIN_TEXT = 3;  // characters
  constexpr i32 MAX_GAP = 3;   // heights of the text: what stands further away is another column
  std::vector<BULLET> bullets;
  for (const auto& line : set.lines) {
    const u32 code = line->chars.size() == 1 ? cl_char_code(*line->chars.front()) : 0;
    CL_LINE* text = code == 0 ? nullptr : find_right_line(set, *line);
    if (text && text->chars.size() >= MIN_TEXT && -line->box.h_overlap(text->box) <= MAX_GAP * text->box.height())
      bullets.push_back({line.get(), text, code});
  }
  return bullets;
}

// Whether each bullet stands in the rows of a text line of its own.
bool is_list(std::span<BULLET> bullets) {
  if (bullets.size() < 2) return false;
  std::vector<i32> texts;
  for (const BULLET& bullet : bullets) {
    if (bullet.line->box.v_overlap(bullet.text->box) < bullet.line->box.height()) return false;
    texts.push_back(bullet.text->place);
  }
  std::ranges::sort(texts);
  return std::ranges::adjacent_find(texts) == texts.end();
}

}  // namespace

void link_line_neighbours(CL_SET& set) {
  for (const auto& line : set.lines) {
    CL_LINE* left = find_left_line(set, *line, reach_of(*line));
    CL_LINE* right = find_right_line(set, *line, reach_of(*line));
    line->left_link = left && are_linked(*line, *left) ? left : nullptr;
    line->right_link = right && are_linked(*line, *right) ? right : nullptr;
  }
}

void calc_3lines(CL_SET& set) {
  link_line_neighbours(set);
  for (const auto& line : set.lines) {
    line->extent_left = line->box.x0;
    line->extent_right = line->box.x1;
    if (has_size(*line)) find_extent(set, *line);
  }
  // What a neighbour does not reach does not reach the neighbour either.
  for (const auto& line : set.lines)
    if (has_size(*line) && line->left_link && line->left_link->extent_right < line->box.x0)
      line->extent_left = line->box.x0;
  for (const auto& line : set.lines)
    if (has_size(*line) && line->right_link && line->box.x1 < line->right_link->extent_left)
      line->extent_right = line->box.x1;
  if (clumpline_display_3lines) show_clump_lines("calc_3lines", set);
}

i32 merge_3lines(CL_SET& set) {
  i32 joins = 0;
  for (const auto& line : set.lines) {
    if (line->merged() || line->extent_left != line->box.x0) continue;
    for (CL_LINE* next = line->right_link; next && !next->merged(); next = next->right_link) {
      if (next->box.x1 > line->extent_right || next->box.x0 > line->box.x1 + 3 * line_size_unit(*line)) break;
      absorb_line(set, *line, *next);
      ++joins;
    }
  }
  for (const auto& line : set.lines) line->left_link = line->right_link = nullptr;  // some are about to go
  return end_merge(set, joins, clumpline_display_merge3lines, "merge_3lines");
}

i32 merge_bullets(CL_SET& set) {
  constexpr i32 SAME_COLUMN = 20;  // pixels
  i32 joins = 0;
  std::vector<BULLET> bullets = find_bullets(set);
  while (!bullets.empty()) {
    const BULLET first = bullets.front();
    const auto others = std::stable_partition(bullets.begin(), bullets.end(), [&first](const BULLET& bullet) {
      return bullet.code == first.code && std::abs(bullet.line->box.x0 - first.line->box.x0) < SAME_COLUMN;
    });
    const std::span list(bullets.begin(), others);
    if (is_list(list)) {
      for (const BULLET& bullet : list) absorb_line(set, *bullet.line, *bullet.text);
      joins += static_cast<i32>(list.size());
    }
    bullets.erase(bullets.begin(), others);
    // Another mark may have stood before the same text.
    std::erase_if(bullets, [](const BULLET& bullet) { return bullet.text->merged(); });
  }
  return end_merge(set, joins, clumpline_display_mergebullets, "merge_bullets");
}

}  // namespace zenk
