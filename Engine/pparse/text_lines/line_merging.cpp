/*
 * Joins the first guess of lines into whole ones by repeating a cycle of merge passes until one
 * joins nothing or a page parse is cancelled. Rows and sizes are then measured afresh for the last
 * merges, which go by them. The passes share no state but the set; two of them, for lines inside
 * others and for lines that touch end to end, are defined here.
 */
#include "Engine/pparse/text_lines/line_merging.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/places/box_tree.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/pparse/text_lines/accent_and_row_merges.h"
#include "Engine/pparse/text_lines/line_extents.h"
#include "Engine/pparse/text_lines/line_joins.h"
#include "Engine/pparse/text_lines/line_reference_rows.h"
#include "Engine/pparse/text_lines/near_line_merges.h"
#include "Engine/pparse/text_lines/small_line_merges.h"
#include "Engine/pparse/text_lines/text_line_views.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// Every pass sees what the ones before it have joined: their order decides what becomes a line.
i32 merge_cycle(CL_SET& set) {
  constexpr i32 SMALL = 8, LARGER = 16;  // pixels
  i32 joins = merge_contained_lines(set);
  joins += merge_abutting_lines(set);
  joins += merge_stacked_lines(set);
  joins += merge_misc_chars(set);
  joins += merge_after_misc_chars(set);
  joins += merge_gap_rows(set);
  joins += merge_enclosed_lines(set);
  joins += merge_band_overlaps(set);
  joins += merge_small_lines(set, SMALL);
  joins += merge_small_lines(set, LARGER);
  // Not counted in the joins, so it does not bring about another cycle by itself.
  if (set.page_parse) join_broken_chars(set);
  joins += merge_near_lines_left(set);
  joins += merge_near_lines_right(set);
  Baselines(set);
  joins += merge_by_baselines(set);
  joins += merge_accents(set);
  joins += merge_justified_lines(set);
  return joins;
}

}  // namespace

void process_lines(CL_SET& set) {
  sort_lines_by_bottom(set);
  if (clumpline_display_processlines) show_clump_lines("process_lines", set);
  // Letters that a page already has belong to no job that could be stopped.
  while (merge_cycle(set) > 0 && !(set.page_parse && engine_state().cancelled())) {
  }
  // After a cancelled cycle, the rows may be older than its last joins.
  Baselines(set);
  sort_lines_by_bottom(set);
  // Joins leave size_unit at -1, which calc_3lines passes over, so sizes come first. merge_3lines
  // then follows the links and extents that calc_3lines sets.
  lines_size_units(set);
  calc_3lines(set);
  merge_3lines(set);
  merge_bullets(set);
}

i32 merge_contained_lines(CL_SET& set) {
  // What is around a line has changed as well when anything has, and stands behind it. It may itself lie inside a third
  // one.
  std::vector<CL_LINE*> lines;
  std::vector<bool> is_inside;
  // Returning false reports no join: this run only gathers the lines, and the set stays unchanged
  // until all groups are known.
  set.line_map.run("merge_contained_lines", [&](CL_LINE& line) {
    lines.push_back(&line);
    is_inside.push_back(set.line_map.is_inside_another(line));
    return false;
  });
  if (std::ranges::find(is_inside, true) == is_inside.end()) return 0;
  BoxTree boxes;
  boxes.assign(static_cast<i32>(lines.size()), [&lines](i32 i) { return lines[static_cast<u32>(i)]->box; });
  std::vector<i32> outermost(lines.size());
  std::vector<i32> inside;
  for (i32 i = boxes.size() - 1; i >= 0; --i) {
    const i32 around = is_inside[static_cast<u32>(i)] ? boxes.next_around(i + 1, boxes[i]) : boxes.size();
    outermost[static_cast<u32>(i)] = around < boxes.size() ? outermost[static_cast<u32>(around)] : i;
    if (around < boxes.size()) inside.push_back(i);
  }
  const auto outermost_of = [&outermost](i32 i) { return outermost[static_cast<u32>(i)]; };
  std::ranges::stable_sort(inside, {}, outermost_of);
  std::vector<CL_LINE*> group;
  for (auto at = inside.begin(); at != inside.end();) {
    const i32 around = outermost_of(*at);
    group.clear();
    for (; at != inside.end() && outermost_of(*at) == around; ++at) group.push_back(lines[static_cast<u32>(*at)]);
    // The group lies within the survivor's box, so its bottom and its place in the order stay as
    // they are.
    absorb_lines(set, *lines[static_cast<u32>(around)], group);
  }
  return static_cast<i32>(inside.size());
}

i32 merge_abutting_lines(CL_SET& set) {
  constexpr i32 SAME = 6;  // pixels between their tops and between their bottoms
  return merge_lines(set, "merge_abutting_lines", clumpline_display_lines, [&set](CL_LINE& line) {
    const I2BOX& box = line.box;
    const i32 reach = box.height() / 3 + 2;
    I2BOX around = box;
    around.outset(reach, SAME);
    CL_LINE* next = set.line_map.first(around, [&](const CL_LINE& other) {
      const bool same_rows =
          std::abs(other.box.y0 - box.y0) < SAME && other.box.y1 > box.y1 - SAME && other.box.y1 <= box.y1 + SAME;
      const bool touch = std::abs(box.x1 - other.box.x0) < reach || std::abs(other.box.x1 - box.x0) < reach;
      return &other != &line && same_rows && touch;
    });
    if (!next) return false;
    // Either line may survive, the lower one does; `line` may be merged away after this.
    join_lines(set, *next, {{&line}});
    return true;
  });
}

}  // namespace zenk
