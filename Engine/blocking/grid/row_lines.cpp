/*
 * Rates how well a clump fits the lines of a row of cells, and sets up those lines and the room
 * around them. row_lines_score walks row.current along the list, taken to run from left to right,
 * and score_of_line adds the pixel rows that the clump shares with the line's band and with the
 * clump placed last. The bands come from share_room, which derives them from top_offset and
 * bottom_offset, so those must be set before.
 */
#include "Engine/blocking/grid/row_lines.h"

#include <algorithm>

namespace zenk {

// --- Scores ---

namespace {

// Rows that the clump has in common with its neighbour in the row. The taller of them counts down to the lower one's
// height, so that letters stand by their tops.
f64 common_with_last(const ROW_LINES& row, const CLUMP& clump, i32 reach) {
  const CLUMP* const last = row.last;
  if (!last || clump.box.x0 - last->box.x1 >= reach || last->box.x0 - clump.box.x1 >= reach) return 0;
  const CLUMP& taller = band_height(*last) > band_height(clump) ? *last : clump;
  const i32 low = std::min(band_height(*last), band_height(clump));
  // With the last band at 100 to 130, a clump at 110 to 130 shares 10 rows, as the taller one ends
  // at 120 here; a clump at 100 to 120 shares 20.
  const i32 bottom = std::min<i32>({taller.band_top + low, clump.band_bottom, last->band_bottom});
  return std::max(0, bottom - std::max(clump.band_top, last->band_top));
}

f64 score_of_line(const ROW_LINES& row, const BK_LINE& line, const CLUMP& clump, i32 reach, GRID_PASS pass) {
  constexpr f64 BELOW = 0.125, ABOVE = 0.5;  // what a row outside the line costs
  if (pass != GRID_PASS::FIRST && (clump.box.x1 + reach < line.left || clump.box.x0 - reach > line.right)) return 0;
  const bool is_letter = reads_as_alnum(clump);
  f64 top = line.top, bottom = line.bottom;
  if (is_letter || 2 * band_height(clump) >= line.mean_height)
    top = std::max(top, line.top_offset), bottom = std::min(bottom, line.bottom_offset);
  const f64 drift = clump.box.x0 * line.slope;
  top += drift, bottom += drift;
  f64 of_box = std::min<f64>(clump.box.y1, bottom) - std::max<f64>(clump.box.y0, top);
  // A letter keeps a negative value here, so distance from the line counts against it; for another
  // clump it ends at 0.
  if (!is_letter) of_box = std::max(of_box, 0.0);
  f64 of_band = std::min<f64>(clump.band_bottom, bottom) - std::max<f64>(clump.band_top, top);
  if (pass != GRID_PASS::RIGHTWARDS)
    of_band -= BELOW * std::max(0.0, clump.band_bottom - bottom) + ABOVE * std::max(0.0, top - clump.band_top);
  return of_band + of_box + common_with_last(row, clump, reach);
}

}  // namespace

f64 row_lines_score(ROW_LINES& row, const CLUMP& clump, i32 reach, GRID_PASS pass, bool commit) {
  BK_LINE* line = row.current;
  if (pass != GRID_PASS::LEFTWARDS && pass != GRID_PASS::RIGHTWARDS)
    return score_of_line(row, *line, clump, reach, pass);
  while (line->right < clump.box.x0 + reach) {
    LINE_REC* const next = row.lines.get_next(line->owner);
    if (!next) break;
    line = &blocking_of(*next);
  }
  BK_LINE* best = line;
  f64 score = score_of_line(row, *line, clump, reach, pass);
  // A clump may as well belong to the line before or behind, unless that is much taller.
  const auto excess = [&clump](const BK_LINE& of) { return std::max(0.0, of.mean_height - band_height(clump)); };
  const auto consider = [&](BK_LINE& beside) {
    const f64 other = score_of_line(row, beside, clump, reach, GRID_PASS::NEIGHBOUR);
    if (other - excess(beside) > score - excess(*best)) best = &beside, score = other;
  };
  if (LINE_REC* next = row.lines.get_next(line->owner); next && clump.box.x1 + reach > blocking_of(*next).left)
    consider(blocking_of(*next));
  if (LINE_REC* before = row.lines.get_prev(line->owner); before && clump.box.x0 - reach < blocking_of(*before).right)
    consider(blocking_of(*before));
  // Without `commit` the line reached by the walk still becomes current, so a trial changes the
  // row too.
  row.current = commit ? best : line;
  return score;
}

// --- Lines ---

BK_LINE& row_lines_new_line(ROW_LINES& row, const CLUMP& clump, f64 slope) {
  LINE_REC* const record = make_text_line(nullptr).release();
  row.lines.append_at_end(record);
  BK_LINE& line = blocking_of(*record);
  line.left = clump.box.x0, line.right = clump.box.x1;
  line.slope = slope;
  row.current = &line;
  return line;
}

void share_room(BK_LINE* upper, BK_LINE* lower) {
  constexpr f64 BELOW = 0.6, ABOVE = 0.9;  // of a line's height
  f64 below = upper ? BELOW * upper->height() : 0, above = lower ? ABOVE * lower->height() : 0;
  if (upper && lower) {
    const f64 gap = lower->top_offset - upper->bottom_offset, both = below + above;
    // Two lines of height 20 want 12 and 18; with a gap of 20 they get 8 and 12, and their bounds
    // meet. For lines that overlap the gap is negative and both bounds move inwards.
    if (gap < both && both > 0) below *= gap / both, above = gap - below;
  }
  if (upper) upper->bottom = upper->bottom_offset + below;
  if (lower) lower->top = lower->top_offset - above;
}

void row_lines_extend_bounds(ROW_LINES* upper, ROW_LINES* lower) {
  if (upper)
    for (LINE_REC* line : upper->lines) share_room(&blocking_of(*line), nullptr);
  if (lower)
    for (LINE_REC* line : lower->lines) share_room(nullptr, &blocking_of(*line));
  if (!upper || !lower) return;
  // Pairs that overlap in x now replace the full room given above; share_room starts from the
  // offsets, so nothing adds up.
  for (LINE_REC* above : upper->lines)
    for (LINE_REC* below : lower->lines) {
      BK_LINE &a = blocking_of(*above), &b = blocking_of(*below);
      if (a.right > b.left && a.left < b.right) share_room(&a, &b);
    }
}

}  // namespace zenk
