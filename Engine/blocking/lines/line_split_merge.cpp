/*
 * Cuts a line in two and folds lines together, and keeps what hangs on a line in step with its
 * clumps: underlines, baseboxes, height profile, pitch cuts, flags. Clumps are owned by the list
 * they stand in, so a move takes one out of its old list before the new line gets it. Baseboxes
 * point at clumps. They therefore move after the clumps in a split, are dropped before them in a
 * merge, and are built anew where clumps only change sides.
 */
#include "Engine/blocking/lines/line_split_merge.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Engine/blocking/lines/line_baseboxes.h"
#include "Engine/blocking/lines/line_fit.h"

namespace zenk {

// --- Splitting ---

namespace {

template <class T, class MOVES>
void move_if(DLIST<T>& from, DLIST<T>& to, MOVES moves) {
  // The loop steps on only past elements that stay; after a removal it looks at the iterator again
  // as it is. Moved elements keep their order.
  for (DLIST_ITERATOR<T> element(from); *element;) {
    if (moves(**element))
      to.append_at_end(element.remove());
    else
      ++element;
  }
}

// Needs the clumps moved already: the left edge of the new line decides which underlines and loose
// clumps follow, and its clump list decides which baseboxes do.
void split_attachments(BK_LINE& line, BK_LINE& right) {
  const auto starts_right = [&right](const auto& thing) { return thing.box.x0 >= right.left; };
  move_if(line.underlines, right.underlines, starts_right);
  move_if(line.set_apart, right.set_apart, starts_right);
  move_if(line.size_candidates, right.size_candidates, starts_right);
  const std::unordered_set<const CLUMP*> moved(right.clumps.begin(), right.clumps.end());
  move_if(line.baseboxes, right.baseboxes,
          [&moved](const LineGapRecord& basebox) { return moved.contains(basebox.clump); });
  for (const XheightRecord* size : line.text_sizes) right.text_sizes.append_at_end(xheight_copy(*size).release());

  // The profile is indexed by column from line.left. With line.left 100 and the new line from 400
  // to 700, entries 300 to 600 are copied. Both ends are clamped, so a short or empty profile
  // gives nothing to copy.
  const auto column = static_cast<std::size_t>(std::max(0, right.left - line.left));
  const auto end = std::min(line.profile.size(), static_cast<std::size_t>(std::max(0, right.right - line.left + 1)));
  if (column < end)
    right.profile.assign(line.profile.begin() + static_cast<std::ptrdiff_t>(column),
                         line.profile.begin() + static_cast<std::ptrdiff_t>(end));
  // Cuts go by the middle of the gap: with edges at 200 and 220, a cut at 210 or beyond goes
  // right. Everything behind the first such cut goes along, which takes cuts sorted by position.
  const i32 middle = (line.right + right.left) / 2;
  const auto cut = std::ranges::find_if(line.cell_cuts, [middle](const PITCH_CUT& c) { return c.position >= middle; });
  right.cell_cuts.assign(cut, line.cell_cuts.end());
  line.cell_cuts.erase(cut, line.cell_cuts.end());
}

}  // namespace

std::unique_ptr<LINE_REC> bk_line_split_at(BK_LINE& line, CLUMP& clump, f64 slope) {
  if (&clump == line.clumps.front()) return nullptr;
  // The slope is turned into the sine of its angle. Each band is then shifted by its distance from
  // the old left edge, so that clumps far along a sloping line do not make the new band too tall.
  const f64 height = line.bottom - line.top, s = slope / std::sqrt(slope * slope + 1);
  std::unique_ptr<LINE_REC> record = make_text_line(line.owner->region);
  BK_LINE& right = blocking_of(*record);
  right.top = 32767, right.bottom = -32767;
  const i32 origin = line.left;
  for (CLUMP *moved = &clump, *next = nullptr; moved; moved = next) {
    // The successor is fetched first, since the clump leaves this list below.
    next = line.clumps.get_next(moved);
    const f64 drift = (origin - moved->box.x0) * s;
    bk_line_widen_band(right, moved->band_top + drift, moved->band_bottom + drift, height);
    bk_line_add_clump(right, bk_line_remove_clump(line, *moved));
  }
  line.slope = right.slope = slope;
  right.median_height = line.median_height;
  right.bottom_offset = line.bottom_offset, right.top_offset = line.top_offset;
  split_attachments(line, right);
  return record;
}

// --- Merging ---

namespace {

// Joins the first list to the end of the second and hands the result back, so that the added
// elements come out in front.
void put_ahead(DLIST<CLUMP>& clumps, DLIST<CLUMP>& added) {
  added.append_list(clumps);
  clumps.append_list(added);
}

bool is_fitted(const BK_LINE& line) { return line.slope != NOT_FITTED && line.bottom_offset != NOT_FITTED; }

}  // namespace

void bk_line_merge(BK_LINE& line, BK_LINE& merged, f64 most_height) {
  for (const XheightRecord* size : merged.text_sizes) xheight_list_add(*size, line.text_sizes);

  // Weights by clump count, taken before clumps move. With 30 and 10 clumps the share is 0.25, so
  // tops of 100 and 108 give 102. Two empty lines count half each.
  const f64 all = static_cast<f64>(line.clump_count) + merged.clump_count;
  const f64 share = all > 0 ? merged.clump_count / all : 0.5;
  const auto mean = [share](f64 a, f64 b) { return a + (b - a) * share; };
  const f64 top = std::min(line.top, merged.top), bottom = std::max(line.bottom, merged.bottom);
  // Bands 100 to 130 and 108 to 140 span 40. If 40 is allowed the union is kept; if only 36 is,
  // the weighted means 102 and 132.5 are.
  const bool fits = bottom - top <= most_height;
  line.top = fits ? top : mean(line.top, merged.top);
  line.bottom = fits ? bottom : mean(line.bottom, merged.bottom);
  // NOT_FITTED is a marker and must not enter a mean. An unfitted line takes over the other's
  // values whole; two fitted ones average their offsets, and the first keeps its slope.
  if (!is_fitted(line)) {
    line.slope = merged.slope, line.bottom_offset = merged.bottom_offset, line.top_offset = merged.top_offset;
  } else if (is_fitted(merged)) {
    line.bottom_offset = mean(line.bottom_offset, merged.bottom_offset);
    line.top_offset = mean(line.top_offset, merged.top_offset);
  }
  if (merged.clump_count > line.clump_count) line.median_height = merged.median_height;

  const bool had_baseboxes = !line.baseboxes.empty() || !merged.baseboxes.empty();
  // Read before any clump is added, and written back as the last step: the merged line counts as
  // repaired only if both were.
  const bool stays_repaired = line_test_flags(*line.owner, LINE_REC::HEIGHT_REPAIRED) &&
                              line_test_flags(*merged.owner, LINE_REC::HEIGHT_REPAIRED);
  merged.baseboxes.delete_all();
  while (CLUMP* clump = merged.clumps.pop_front()) bk_line_add_clump(line, std::unique_ptr<CLUMP>(clump));
  line.left = std::min(line.left, merged.left), line.right = std::max(line.right, merged.right);
  put_ahead(line.underlines, merged.underlines);
  put_ahead(line.set_apart, merged.set_apart);
  if (had_baseboxes) bk_line_build_baseboxes(line);
  line_set_flags(*line.owner, LINE_REC::HEIGHT_REPAIRED, stays_repaired);
}

// --- Moving clumps between lines ---

std::unique_ptr<LINE_REC> bk_line_peel_low_clumps(BK_LINE& line, i32 min_size, i32 max_depth) {
  // y grows downwards, so this holds when the clump's upper edge is under the baseline at its left
  // side.
  const auto lies_below = [&line](const CLUMP* clump) { return clump->box.y0 > line.bottom_at(clump->box.x0); };
  // One clump taller than half the mean height is enough, 16 pixels for a mean of 30. Then the low
  // ones below the line go along with it.
  const bool any_tall = std::ranges::any_of(line.clumps, [&](const CLUMP* clump) {
    return lies_below(clump) && clump->box.height() > 0.5 * line.mean_height;
  });
  if (!any_tall) return nullptr;
  std::unique_ptr<LINE_REC> record = make_text_line(line.owner->region);
  BK_LINE& low = blocking_of(*record);
  low.slope = line.slope;
  for (CLUMP *clump = line.clumps.front(), *next = nullptr; clump; clump = next) {
    next = line.clumps.get_next(clump);
    if (!lies_below(clump)) continue;
    const bool is_alnum = clump_is_alnum_letter(*clump);
    bk_line_add_clump_fitted(low, bk_line_remove_clump(line, *clump), is_alnum, min_size, max_depth);
  }
  for (BK_LINE* half : {&line, &low}) {
    bk_line_fit(*half, min_size);
    half->mean_height = half->height();
  }
  return record;
}

i32 bk_line_take_interlopers(BK_LINE& line, BK_LINE& other) {
  constexpr f64 MOST_GAP_ABOVE = 0.125, MOST_GAP_BESIDE = 0.25;  // in mean heights of the line
  const f64 height = line.mean_height;
  const auto reaches_into_line = [&line](const I2BOX& box) { return box.y1 > line.top_at(box.x0); };
  i32 moved = 0;
  // Goes through both lines from left to right; `beside` is the first letter that does not end left of the clump.
  const auto move_those = [&](auto belongs) {
    CLUMP* beside = line.clumps.front();
    for (CLUMP *clump = other.clumps.front(), *next = nullptr; clump; clump = next) {
      // `beside` only moves forward, so one sweep does for both lines as long as their clumps
      // stand in order from left to right.
      next = other.clumps.get_next(clump);
      while (beside && beside->box.x1 < clump->box.x0) beside = line.clumps.get_next(beside);
      if (!reaches_into_line(clump->box) || !belongs(clump->box, beside)) continue;
      bk_line_add_clump(line, bk_line_remove_clump(other, *clump));
      ++moved;
    }
  };
  // Dots and accents just above a letter.
  move_those([&](const I2BOX& box, const CLUMP* letter) {
    // With a mean height of 32 the gap must be under 4 pixels. A mark that overlaps the letter's
    // height has a negative gap and passes.
    return letter && letter->box.h_overlap(box) > 0 && box.width() < letter->box.width() &&
           letter->box.y0 - box.y1 < MOST_GAP_ABOVE * height;
  });
  // What stands close to a letter's side.
  move_those([&](const I2BOX& box, const CLUMP* right) {
    // A clump that runs into the next letter stands over or under it, not beside it. Without a
    // letter to the right, the last one of the line is the left neighbour.
    if (right && box.x1 > right->box.x0) return false;
    const CLUMP* const left = right ? line.clumps.get_prev(right) : line.clumps.back();
    return (left && box.x0 - left->box.x1 < MOST_GAP_BESIDE * height) ||
           (right && right->box.x0 - box.x1 < MOST_GAP_BESIDE * height);
  });
  if (moved > 0)
    for (BK_LINE* changed : {&line, &other})
      if (!changed->baseboxes.empty()) bk_line_build_baseboxes(*changed);
  return moved;
}

i32 bk_line_take_all_clumps(BK_LINE& line, u32 clump_flags, BK_LINE& other) {
  other.baseboxes.delete_all();
  // Clumps are popped straight from the list here, so the count is reset by hand.
  other.clump_count = 0;
  i32 moved = 0;
  for (; CLUMP* clump = other.clumps.pop_front(); ++moved) {
    clump_set_flags(*clump, clump_flags);
    bk_line_add_clump(line, std::unique_ptr<CLUMP>(clump));
  }
  return moved;
}

}  // namespace zenk
