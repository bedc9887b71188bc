/*
 * Assigns the clumps of each region to its lines anew, once the skew can be measured. A pass
 * empties the lines but keeps them as places to be filled, hands the clumps out again, then drops
 * lines that got none and fits the others. Ordering by rows comes after fitting and before the
 * merge that follows, since merging seeks neighbours along the list. Between the two passes, low
 * lines without letters can be folded into much taller ones beside them. The last pass also lets
 * leftover clumps start lines, and repeats the assignment if the set of lines changed.
 */
#include "Engine/blocking/lines/line_reassignment.h"

#include <algorithm>

#include "Core/debug/debug_hooks.h"
#include "Engine/blocking/lines/line_assignment.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/lines/line_folding.h"
#include "Engine/blocking/lines/line_split_merge.h"
#include "Engine/blocking/lines/skew_estimate.h"

namespace zenk {

namespace {

void show_step(const char* title, const char* next) { show_page(4, title, next, STAGE_KIND::SAME); }

// Drops empty lines and fits the others.
void tidy_lines(POLY_REGN& region) {
  const BK_REGN& text = *blocking_of(region);
  for (DLIST_ITERATOR record(region.lines); *record;) {
    BK_LINE& line = blocking_of(**record);
    if (line.clumps.empty()) {
      delete record.remove();
      continue;
    }
    // A line not yet fitted gets the region's skew, so that the fit does not meet the marker value
    // as a slope.
    if (line.slope == NOT_FITTED) line.slope = text.skew;
    bk_line_fit(line, text.min_size);
    ++record;
  }
}

// The lines keep their places and heights.
void empty_lines(POLY_REGN& region) {
  // The clumps arrive one line after another, so the joined list has to be sorted from left to
  // right again.
  for (LINE_REC* line : region.lines) region.clumps.append_list(blocking_of(*line).clumps);
  region.clumps.sort(clump_left_order);
}

}  // namespace

f64 assign_second(std::span<POLY_REGN* const> regions, const f64* hint, f64 first_estimate) {
  // Measured once over all regions, before the loop takes the clumps out of any line.
  const f64 page_skew = estimate_skew(regions, hint, first_estimate);
  for (POLY_REGN* region : regions) {
    BK_REGN& text = *blocking_of(*region);
    bk_regn_line_stats(text, *region);
    // Taken once, so that both merges and the assignment between them work with the same limits,
    // although the lines change.
    const LINE_LIMITS limits = line_limits(text);
    merge_lines_in_region(*region, limits.gap, limits.tolerance);
    empty_lines(*region);
    // The region's own clumps were sorted when the lines were emptied; now all three lists run
    // from left to right.
    text.large_clumps.sort(clump_left_order);
    text.small_clumps.sort(clump_left_order);
    for (DLIST<CLUMP>* clumps :
         {static_cast<DLIST<CLUMP>*>(&region->clumps), static_cast<DLIST<CLUMP>*>(&text.large_clumps),
          static_cast<DLIST<CLUMP>*>(&text.small_clumps)})
      assign_clump_list(*clumps, ASSIGN_MODE::KNOWN_LINES, limits, *region);
    tidy_lines(*region);
    order_lines_by_row(region->lines);
    merge_lines_in_region(*region, limits.gap, limits.tolerance);
  }
  return page_skew;
}

// --- Interlopers ---

namespace {

bool overlap_in_x(const BK_LINE& a, const BK_LINE& b) { return a.right > b.left && a.left < b.right; }

// The nearest line above or below that shares columns with the line, when it is close and much taller.
BK_LINE* taller_line_beside(const LINE_REC& record, const DLIST<LINE_REC>& lines, bool below, f64 most_distance) {
  constexpr f64 TALLER = 0.5;
  const BK_LINE& line = blocking_of(record);
  // Above and below mean the direction in the list, so the lines have to be in order. The distance
  // is signed and takes the bottoms at their offsets.
  const auto step = [&](const LINE_REC& from) { return below ? lines.get_next(&from) : lines.get_prev(&from); };
  const auto distance = [&](const BK_LINE& other) {
    return below ? other.bottom_offset - line.bottom_offset : line.bottom_offset - other.bottom_offset;
  };
  // The nearest line is chosen first and tested afterwards: one that is not tall enough hides a
  // taller one behind it. A line of mean height 10 yields to one of 24, as 12 > 10, but not to one
  // of 20.
  BK_LINE* nearest = nullptr;
  int left = FARTHEST_NEIGHBOUR;
  for (LINE_REC* other = step(record); other && left > 0; other = step(*other), --left)
    if (BK_LINE& candidate = blocking_of(*other);
        overlap_in_x(line, candidate) && (!nearest || distance(candidate) < distance(*nearest)))
      nearest = &candidate;
  const bool qualifies =
      nearest && distance(*nearest) < most_distance && TALLER * nearest->mean_height > line.mean_height;
  return qualifies ? nearest : nullptr;
}

}  // namespace

void fold_interloper_lines(std::span<POLY_REGN* const> regions) {
  constexpr f64 MOST_DISTANCE = 0.75;  // of two lines' baselines
  for (POLY_REGN* region : regions) {
    BK_REGN& text = *blocking_of(*region);
    bk_regn_line_stats(text, *region);
    const f64 most_distance = MOST_DISTANCE * text.spacing;
    bool lost_end = false;
    for (LINE_REC *record = region->lines.front(), *next = nullptr; record; record = next) {
      // Fetched first, because the record may be deleted below.
      next = region->lines.get_next(record);
      BK_LINE& line = blocking_of(*record);
      if (line.alnum_count != 0) continue;
      // The line below is asked first; the one above gets its turn only if that one does not
      // qualify.
      BK_LINE* receiver = taller_line_beside(*record, region->lines, true, most_distance);
      if (!receiver) receiver = taller_line_beside(*record, region->lines, false, most_distance);
      if (!receiver) continue;
      bk_line_take_interlopers(*receiver, line);
      // What the receiver did not take is kept here before the line goes.
      region->reference_clumps.append_list(line.clumps);
      // The region points at its first and last lines. If one of them is deleted, the statistics
      // are made again after the loop to renew these pointers.
      lost_end |= &line == text.first_line || &line == text.last_line;
      region->lines.unlink(record);
      delete record;
    }
    if (lost_end) bk_regn_line_stats(text, *region);
  }
}

// --- The last pass ---

namespace {

void assign_region_third(POLY_REGN& region) {
  BK_REGN& text = *blocking_of(region);
  const LINE_LIMITS limits = line_limits(text);
  const int lines_before = region.lines.size();
  i32 started = 0;
  for (DLIST<CLUMP>* clumps :
       {static_cast<DLIST<CLUMP>*>(&region.clumps), static_cast<DLIST<CLUMP>*>(&text.large_clumps),
        static_cast<DLIST<CLUMP>*>(&text.small_clumps)})
    started += assign_clump_list(*clumps, ASSIGN_MODE::ALL, limits, region);
  show_step("Final assign", "line sort");
  tidy_lines(region);
  order_lines_by_row(region.lines);
  // The size also tells of lines that were dropped, and `started` of new ones that were balanced
  // by dropped ones. If neither happened, the second assignment is left out.
  if (started > 0 || region.lines.size() != lines_before) {
    show_step("line sort", "Expand");
    merge_lines_in_region(region, limits.gap, limits.tolerance);
    show_step("Expand", "reassign");
    empty_lines(region);
    // Emptying the lines put all their clumps into this one list, also those that came from the
    // large and small ones. What no line took from those two is not tried again.
    assign_clump_list(region.clumps, ASSIGN_MODE::ALL, limits, region);
    tidy_lines(region);
    show_step("reassign", "re-sort");
    order_lines_by_row(region.lines);
  }
  show_step("line sort", "final expand");
  merge_lines_in_region(region, limits.gap, limits.tolerance);
  show_step("final expand", "final fit");
  // Merged lines hold other clumps than before, so they are fitted again before their errors are
  // averaged.
  tidy_lines(region);
  f64 sum = 0;
  for (const LINE_REC* line : region.lines) sum += blocking_of(*line).bottom_rms;
  // Each line counts alike, whatever its width; a region without lines gets 0 instead of a
  // division by zero.
  text.mean_bottom_rms = region.lines.empty() ? 0 : sum / region.lines.size();
  show_step("final fit", "final sort");
  order_lines_by_row(region.lines);
  bk_regn_line_stats(text, region);
  // Comes last, when no assignment follows that could still use these clumps.
  region.reference_clumps.append_list(region.clumps);
}

}  // namespace

void assign_third(std::span<POLY_REGN* const> regions) {
  for (POLY_REGN* region : regions) assign_region_third(*region);
}

}  // namespace zenk
