/*
 * Joins the lines of a set until a full cycle of passes joins nothing more, then measures what is
 * left and runs the closing steps over it. Each pass returns its number of joins, and their sum
 * drives the loop. The two passes defined here join lines that lie inside others and lines side by
 * side on the same rows.
 */
#include "Engine/pparse/line_merging.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/engine_state.h"
#include "Engine/pparse/accent_and_row_merges.h"
#include "Engine/pparse/line_extents.h"
#include "Engine/pparse/line_joins.h"
#include "Engine/pparse/line_reference_rows.h"
#include "Engine/pparse/near_line_merges.h"
#include "Engine/pparse/small_line_merges.h"
#include "Engine/pparse/text_line_views.h"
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
  // Not counted, so what is joined here does not by itself start another cycle.
  if (set.page_parse) join_broken_chars(set);
  joins += merge_near_lines_left(set);
  joins += merge_near_lines_right(set);
  // The joins above have changed the boxes, so the rows are taken anew for the passes that follow.
  Baselines(set);
  joins += merge_by_baselines(set);
  joins += merge_accents(set);
  joins += merge_justified_lines(set);
  return joins;
}

}  // namespace

void process_lines(CL_SET& set) {
  if (clumpline_display_processlines) show_clump_lines("process_lines", set);
  // Letters that a page already has belong to no job that could be stopped.
  while (merge_cycle(set) > 0 && !(set.page_parse && engine_state().cancelled())) {
  }
  lines_size_units(set);
  Baselines(set);
  calc_3lines(set);
  merge_3lines(set);
  merge_bullets(set);
}

i32 merge_contained_lines(CL_SET& set) {
  // What is around a line stands behind it, and may itself lie inside a third one.
  std::vector<CL_LINE*> outermost(set.lines.size());
  std::vector<CL_LINE*> inside;
  // From the back, so that the entry of the line around is final before it is looked up: with A in
  // B and B in C, B takes C, and A then takes C from B.
  for (i32 i = set.line_count() - 1; i >= 0; --i) {
    CL_LINE& line = set.line(i);
    const CL_LINE* around =
        first_line(set, i + 1, line.box, [&line](const CL_LINE& other) { return other.box.contains(line.box); });
    outermost[static_cast<u32>(i)] = around ? outermost[static_cast<u32>(around->place)] : &line;
    if (around) inside.push_back(&line);
  }
  const auto place_of_outermost = [&](const CL_LINE* line) { return outermost[static_cast<u32>(line->place)]->place; };
  // Brings the lines of one outermost line together as one run. Within it they stay as gathered,
  // last place first, and absorb_lines walks them backwards.
  std::ranges::stable_sort(inside, {}, place_of_outermost);
  for (auto at = inside.begin(); at != inside.end();) {
    const i32 place = place_of_outermost(*at);
    const auto end =
        std::find_if(at, inside.end(), [&](const CL_LINE* line) { return place_of_outermost(line) != place; });
    absorb_lines(set, set.line(place), {at, end});
    at = end;
  }
  // Not earlier, as places serve as indexes into `outermost` until the last group is absorbed.
  compact_lines(set);
  return static_cast<i32>(inside.size());
}

i32 merge_abutting_lines(CL_SET& set) {
  constexpr i32 SAME = 6;  // pixels between their tops and between their bottoms
  i32 joins = 0;
  for (const auto& line : set.lines) {
    if (line->merged()) continue;
    const I2BOX& box = line->box;
    // A height of 30 gives a reach of 12 pixels, one of 6 still gives 4.
    const i32 reach = box.height() / 3 + 2;
    I2BOX around = box;
    around.outset(reach, SAME);
    CL_LINE* next = first_line(set, 0, around, [&](const CL_LINE& other) {
      // Tops may lie up to 5 pixels apart. For a bottom at 100, others from 95 to 106 pass.
      const bool same_rows =
          std::abs(other.box.y0 - box.y0) < SAME && other.box.y1 > box.y1 - SAME && other.box.y1 <= box.y1 + SAME;
      const bool touch = std::abs(box.x1 - other.box.x0) < reach || std::abs(other.box.x1 - box.x0) < reach;
      return &other != line.get() && same_rows && touch;
    });
    if (!next) continue;
    join_lines(set, *next, {{line.get()}});
    ++joins;
  }
  // Waits for the end of the loop, which walks the same list and passes over merged lines.
  if (joins > 0) compact_lines(set);
  return joins;
}

}  // namespace zenk
