/*
 * Moves clumps from a list into the lines of a region. Each clump becomes a band of rows, shifted
 * to cancel the slope of the text; a search finds the line for that band, and the clump joins it,
 * starts a new line or stays in its list, depending on the mode. The first pass has no skew yet,
 * so it estimates the drift while it goes from left to right and derives a slope from it. Later
 * passes take the region's skew. The block index over the lines must learn of each line that is
 * added or grows downwards.
 */
#include "Engine/blocking/lines/line_assignment.h"

#include <algorithm>
#include <cmath>

#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/lines/line_folding.h"
#include "Engine/blocking/lines/skew_estimate.h"
#include "thresholds/blocking_thresholds.h"

namespace zenk {

namespace {
constexpr f64 HEIGHT_RATIO = 2.5;  // highest line, in median heights
}

LINE_LIMITS line_limits(const BK_REGN& text) {
  return {std::min<f64>(text.spacing, dblmuldbl(text.med_size, HEIGHT_RATIO)), text.med_size * makeline_gap_multiple};
}

// --- One clump ---

namespace {

CLUMP_BAND band_of(const CLUMP& clump, f64 shift, bool with_body) {
  const I2BOX& box = clump.box;
  i32 top = box.y0, bottom = box.y1;
  // Equal band rows mean that the clump has no body band. The box rows at the end of the result
  // stay unshifted.
  if (with_body && clump.band_top != clump.band_bottom)
    top = std::min<i32>(top, clump.band_top), bottom = std::max<i32>(bottom, clump.band_bottom);
  return {box.x0, box.x1, top + shift, bottom + shift, box.y0, box.y1};
}

// Grows the line by the clump's band, as long as it gets no higher than a line may be.
void join(BK_LINE& line, const CLUMP_BAND& band, f64 tolerance, const DLIST<LINE_REC>& lines) {
  // A line may grow to the tolerance, its mean height or the height of a neighbouring line,
  // whichever is most. With a limit of 50, a line at 100 to 130 and a band from 70, the top stops
  // at 80. The clamp never shrinks a line.
  f64 highest = std::max(tolerance, line.mean_height);
  for (const LINE_REC* beside : {lines.get_prev(line.owner), lines.get_next(line.owner)})
    if (beside) highest = std::max(highest, blocking_of(*beside).bottom - blocking_of(*beside).top);
  if (band.top < line.top)
    line.top = line.bottom - band.top < highest ? band.top : std::min(line.top, line.bottom - highest);
  if (band.bottom > line.bottom)
    line.bottom = band.bottom - line.top < highest ? band.bottom : std::max(line.bottom, line.top + highest);
}

BK_LINE& start_line(const CLUMP& clump, const CLUMP_BAND& band, f64 shift, POLY_REGN& region, LINE_BLOCKS& lines,
                    DLIST_ITERATOR<LINE_REC>& place) {
  LINE_REC* const record = make_text_line(&region).release();
  BK_LINE& line = blocking_of(*record);
  line.top = band.top, line.bottom = band.bottom;
  // Keeps the levelled foot of the first clump, against which the first pass measures its drift.
  line.end_bottom = (clump.band_top != clump.band_bottom ? clump.band_bottom : clump.box.y1) + shift;
  lines.insert(*record, place);
  return line;
}

}  // namespace

BK_LINE* assign_clump_to_line(DLIST_ITERATOR<CLUMP>& place, f64 shift, ASSIGN_MODE mode, const LINE_LIMITS& limits,
                              POLY_REGN& region, LINE_BLOCKS& lines) {
  constexpr f64 TALL = 1.5;          // of the line's height
  constexpr int MOST_LINES = 10000;  // more are dirt, not text
  CLUMP& clump = **place;
  CLUMP_BAND band = band_of(clump, shift, mode != ASSIGN_MODE::KNOWN_LINES);
  DLIST_ITERATOR line_place(region.lines);
  BAND_MATCH match = find_line_for_band(band, limits.tolerance, limits.gap, lines, line_place);
  if (match == BAND_MATCH::SEVERAL && (clump.box.y0 > clump.band_top || clump.box.y1 < clump.band_bottom)) {
    // An accent may reach into the line above its letter, but the foot of that letter does not.
    const bool is_accent =
        2 * clump.box.height() < clump.band_bottom - clump.band_top && clump.box.y0 <= clump.band_top;
    band = band_of(clump, shift, is_accent);
    // Searches with the lower half only: an accent at 98 to 108 over a body band of 100 to 140
    // gives 98 to 140, and so 119 to 140 without a shift.
    if (is_accent) band.top = (band.top + band.bottom) / 2;
    match = find_line_for_band(band, limits.tolerance, limits.gap, lines, line_place);
  }

  BK_LINE* line = *line_place ? &blocking_of(**line_place) : nullptr;
  if (match == BAND_MATCH::SEVERAL) {
    if (mode == ASSIGN_MODE::FIRST) return nullptr;
    if (mode == ASSIGN_MODE::KNOWN_LINES && clump.box.height() >= (line->bottom - line->top) * TALL) return nullptr;
  }
  const bool is_held = match == BAND_MATCH::ONE_LINE || match == BAND_MATCH::SEVERAL;
  const bool may_join = is_held || (match == BAND_MATCH::TOUCHES && mode == ASSIGN_MODE::ALL);
  // The clump must still be in its list here, because the collision test walks its neighbours.
  if (may_join && !clump_would_collide(clump, place.list(), *line)) {
    join(*line, band, limits.tolerance, region.lines);
    lines.note_bottom(*line);
  } else {
    // Without a match a line is started, except among known lines. A clump that was held but would
    // collide starts one only in the mode `ALL`; one that merely touched a line stays.
    const bool starts_line =
        match == BAND_MATCH::NONE ? mode != ASSIGN_MODE::KNOWN_LINES : is_held && mode == ASSIGN_MODE::ALL;
    if (!starts_line || region.lines.size() >= MOST_LINES) return nullptr;
    line = &start_line(clump, band, shift, region, lines, line_place);
  }
  // Removing moves the iterator on, so callers must advance it only when they get null.
  bk_line_add_clump(*line, std::unique_ptr<CLUMP>(place.remove()));
  return line;
}

i32 assign_clump_list(DLIST<CLUMP>& clumps, ASSIGN_MODE mode, const LINE_LIMITS& limits, POLY_REGN& region) {
  const BK_REGN& text = *blocking_of(region);
  // Turns the slope into the sine of its angle: 0.75 gives 0.6, so a clump 100 pixels right of the
  // edge is shifted by -60 rows.
  const f64 s = text.skew / std::sqrt(text.skew * text.skew + 1);
  LINE_BLOCKS lines(region.lines);
  i32 started = 0;
  for (DLIST_ITERATOR clump(clumps); *clump;) {
    const f64 shift = (static_cast<f64>(text.left_x) - clump->box.x0) * s;
    // A line that holds a single clump after the assignment was started by it.
    if (const BK_LINE* line = assign_clump_to_line(clump, shift, mode, limits, region, lines))
      started += line->clumps.size() < 2;
    else
      ++clump;
  }
  return started;
}

// --- The first pass ---

namespace {

// Follows the slope of the lines from left to right: `drift` is how far the text has risen since the left edge.
f64 assign_region_first(POLY_REGN& region) {
  constexpr f64 TOLERANCE = 1 + (HEIGHT_RATIO - 1) * 0.5;
  const BK_REGN& text = *blocking_of(region);
  const LINE_LIMITS limits{TOLERANCE * text.med_size, text.med_size * makeline_gap_multiple};
  region.clumps.sort(clump_left_order);
  LINE_BLOCKS lines(region.lines);
  const i32 left = text.left_x;
  f64 drift = 0;
  i32 x = left;
  for (DLIST_ITERATOR clump(region.clumps); *clump;) {
    // Copied now, since after the assignment the iterator stands on the next clump.
    const I2BOX box = clump->box;
    const i32 bottom = clump->band_bottom;
    if (box.x0 > x + 2 * limits.gap && x > left + 2 * limits.gap) drift = drift * (box.x0 - x) / (x - left);
    x = box.x0;
    const BK_LINE* line = assign_clump_to_line(clump, drift, ASSIGN_MODE::FIRST, limits, region, lines);
    if (!line) {
      ++clump;
      continue;
    }
    // The first clump of a line has nothing to be compared with.
    if (line->clumps.size() < 2) continue;
    // Wide clumps count more, and many lines damp each step. A tolerance equal to the width and 4
    // lines give 1 / (1 + 4) = 0.2; a measured 10 then moves a drift of 5 to 6.
    const f64 weight = 1 / (limits.tolerance / std::max(1, box.width()) + region.lines.size());
    drift = (line->end_bottom - bottom) * weight + (1 - weight) * drift;
  }
  // Rows count downwards, so a rise becomes a negative slope. Too short a run gives 0.
  return x - left > LEAST_RUN ? -drift / (x - left) : 0;
}

}  // namespace

f64 assign_first(std::span<POLY_REGN* const> regions) {
  f64 sum = 0;
  i64 all = 0;
  for (POLY_REGN* region : regions) {
    const BK_REGN& text = *blocking_of(*region);
    // Counted before the assignment empties the list, as the weight of the region's slope: 300
    // clumps at 0.01 and 100 at 0.03 average 0.015.
    const i32 count = region->clumps.size();
    const f64 slope = assign_region_first(*region);
    for (LINE_REC* line : region->lines) {
      blocking_of(*line).slope = slope;
      bk_line_fit(blocking_of(*line), text.min_size);
    }
    order_lines_by_row(region->lines);
    for (LINE_REC* line : region->lines) bk_line_fit_free(blocking_of(*line), text.min_size);
    all += count;
    sum += count * slope;
  }
  return all > 0 ? sum / static_cast<f64>(all) : 0;
}

}  // namespace zenk
