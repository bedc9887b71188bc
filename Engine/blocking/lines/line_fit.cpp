/*
 * Keeps the clumps of a text line sorted and fits parallel straight lines to their bottoms and
 * tops. While lines are being found, clumps are added one by one and running sums give the offsets
 * at once. Later fits start afresh from base boxes or clumps: they take a median height, choose
 * the items of fitting height and compute offsets from these. bk_line_fit stores its sums in the
 * line, so that bk_line_set_slope can change the slope without visiting the clumps again.
 */
#include "Engine/blocking/lines/line_fit.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"

namespace zenk {

// --- Clumps come and go ---

namespace {

// Searches from the back, as new clumps mostly belong near the end. At equal left edges the lower
// one comes first: a top at row 80 stands before one at row 60. The line must have an owner, whose
// HEIGHT_REPAIRED mark is cleared because its clumps have changed.
void insert_by_left_edge(BK_LINE& line, CLUMP* clump) {
  CLUMP* before = line.clumps.back();
  const I2BOX& box = clump->box;
  while (before && !(before->box.x0 < box.x0 || (before->box.x0 == box.x0 && before->box.y0 > box.y0)))
    before = line.clumps.get_prev(before);
  if (before)
    line.clumps.insert_after(before, clump);
  else
    line.clumps.push_front(clump);
  clump->line_link = &line;
  line_set_flags(*line.owner, LINE_REC::HEIGHT_REPAIRED, false);
}

void widen(BK_LINE& line, const CLUMP& clump) {
  line.left = std::min<i32>(line.left, clump.box.x0);
  line.right = std::max<i32>(line.right, clump.box.x1);
}

void measure_extent(BK_LINE& line) {
  // An inverted extent, so that the first clump sets both edges; a line without clumps keeps it.
  line.left = 32767, line.right = -32767;
  for (const CLUMP* clump : line.clumps) widen(line, *clump);
}

i32 rounded(f64 value) { return static_cast<i32>(std::floor(value + 0.5)); }

}  // namespace

void bk_line_add_clump(BK_LINE& line, std::unique_ptr<CLUMP> clump) {
  const i32 height = band_height(*clump), width = clump->box.width();
  if (line.clumps.empty() || line.clump_count <= 0) {
    line.clump_count = 1;
    line.alnum_count = 0;
    line.mean_height = height;
    line.width_sum = width;
  } else {
    // A running mean: three clumps of mean 20 and a new one of 28 give (60 + 28) / 4 = 22. A clump
    // without height is counted but leaves the mean alone.
    if (height >= 1) line.mean_height = (line.clump_count * line.mean_height + height) / (line.clump_count + 1);
    ++line.clump_count;
    line.width_sum += width;
  }
  widen(line, *clump);
  if (reads_as_alnum(*clump)) ++line.alnum_count;
  insert_by_left_edge(line, clump.release());
}

void bk_line_add_clump_fitted(BK_LINE& line, std::unique_ptr<CLUMP> clump, bool is_alnum, i32 min_size, i32 max_depth) {
  const i32 top = clump->band_top, height = band_height(*clump);
  i32 bottom = clump->band_bottom;
  const bool is_tall = height > 2 * line.mean_height;
  // Integer division: up to 4 clumps may hold no letter yet, 5 to 9 at most one.
  if (is_alnum && line.clump_count > 0 && line.alnum_count <= line.clump_count / 5) {
    // The first letter among marks: the line starts anew with it.
    if (2 * height < line.mean_height || is_tall) {
      // Only the sums start anew; the marks stay in the list. The height of this letter then
      // becomes the mean.
      line.clump_count = line.alnum_count = 0;
      line.bottom_fit.clear(), line.saved_bottom_fit.clear(), line.top_fit.clear();
    }
  } else if ((line.clump_count >= 3 || line.alnum_count > 0) && is_tall) {
    // With a top at 100, a mean of 20 and a height of 50, the bottom is taken at 120, so that a
    // piece reaching into the next line does not pull this one down.
    bottom = rounded(top + line.mean_height);
  } else if (line.clump_count < 3 && line.alnum_count == 0 && height > max_depth) {
    bottom = top + max_depth;
  }
  // A shortened clump goes into the saved sums and the tops, but not into `bottom_fit`, nor into
  // the mean and the counts unless it is the first.
  const bool is_whole = bottom == clump->band_bottom;

  const f64 x = clump->box.x0;
  line.saved_bottom_fit.add(x, bottom);
  line.top_fit.add(x, top);
  if (height > min_size && is_whole) line.bottom_fit.add(x, bottom);
  if (line.clump_count == 0) {
    line.mean_height = height;
    line.clump_count = 1;
    line.alnum_count = is_alnum;
    line.width_sum = clump->box.width();
  } else if (is_whole && height >= 1) {
    line.mean_height = (line.clump_count * line.mean_height + height) / (line.clump_count + 1);
    ++line.clump_count;
    line.width_sum += clump->box.width();
    line.alnum_count += is_alnum;
  }
  widen(line, *clump);
  // Until a whole clump higher than `min_size` has come, the saved sums, which take every clump,
  // have to do.
  const LINLSQ& bottoms = line.bottom_fit.count() > 0 ? line.bottom_fit : line.saved_bottom_fit;
  line.bottom = line.bottom_offset = bottoms.c(line.slope);
  line.top = line.top_offset = line.top_fit.c(line.slope);
  insert_by_left_edge(line, clump.release());
}

// The caller owns the clump afterwards. The mean height, `alnum_count` and the fit sums still
// include it; bk_line_count_alnum and bk_line_fit renew the latter two.
std::unique_ptr<CLUMP> bk_line_remove_clump(BK_LINE& line, CLUMP& clump) {
  --line.clump_count;
  line.width_sum -= clump.box.width();
  line.clumps.unlink(&clump);
  clump.line_link = nullptr;
  // The extent can shrink only if the clump stood at an edge. It must be unlinked by now, or it
  // would be measured again.
  if (clump.box.x0 <= line.left || clump.box.x1 >= line.right) measure_extent(line);
  return std::unique_ptr<CLUMP>(&clump);
}

void bk_line_drop_empty_clumps(BK_LINE& line) {
  for (DLIST_ITERATOR clump(line.clumps); *clump;) {
    if (clump->outlines.empty())
      delete clump.remove();
    else
      ++clump;
  }
}

void bk_line_count_alnum(BK_LINE& line) {
  line.alnum_count =
      static_cast<i32>(std::ranges::count_if(line.clumps, [](const CLUMP* clump) { return reads_as_alnum(*clump); }));
}

// --- Fits ---

namespace {

constexpr f64 LEAST_FITTED_HEIGHT = 0.75, MOST_FITTED_HEIGHT = 3.5;  // of what is fitted, in median heights

// What a fit goes by: a base box, or a clump of a line without any.
struct FIT_ITEM {
  f64 x = 0;  // its middle
  i32 top = 0, bottom = 0;
  i32 box_height = 0, width = 0;

  i32 height() const { return bottom - top; }
};

// A subline without base boxes gives an empty result; clumps stand in only when the line has no
// base boxes whatever.
std::vector<FIT_ITEM> fit_items(const BK_LINE& line, i32 subline) {
  std::vector<FIT_ITEM> items;
  items.reserve(static_cast<std::size_t>(line.baseboxes.empty() ? line.clumps.size() : line.baseboxes.size()));
  const auto add = [&items](const I2BOX& box, i32 top, i32 bottom) {
    items.push_back({(box.x0 + box.x1) * 0.5, top, bottom, box.height(), box.width()});
  };
  for (const LineGapRecord* basebox : line.baseboxes)
    if (subline < 0 || basebox->index == subline) add(basebox->box, basebox->box.y0, basebox->box.y1);
  if (line.baseboxes.empty())
    for (const CLUMP* clump : line.clumps) add(clump->box, clump->band_top, clump->band_bottom);
  return items;
}

// Calls `visit` for the items that pass; for all of them when none does.
template <class PASSES, class VISIT>
void for_those_or_all(const std::vector<FIT_ITEM>& items, PASSES passes, VISIT visit) {
  bool any = false;
  for (const FIT_ITEM& item : items)
    if (passes(item)) visit(item), any = true;
  if (!any)
    for (const FIT_ITEM& item : items) visit(item);
}

f64 median_height(const BK_LINE& line, const std::vector<FIT_ITEM>& items, i32 min_size) {
  HISTOGRAM heights;
  // A mean of 20 gives a range up to 61; a negative mean counts as 0.
  heights.set_min_max(0, static_cast<i32>(3 * std::max(line.mean_height, 0.0) + 1));
  for_those_or_all(
      items, [min_size](const FIT_ITEM& item) { return item.box_height >= min_size; },
      [&heights](const FIT_ITEM& item) { heights.add(item.height()); });
  return heights.total_count() > 0 ? heights.median() : line.mean_height;
}

struct LINE_POINTS {
  LINLSQ bottoms, tops;
};

LINE_POINTS gather_points(const BK_LINE& line, const std::vector<FIT_ITEM>& items, i32 min_size) {
  const bool are_clumps = line.baseboxes.empty();
  // For a median of 20 and a `min_size` of 10, items from 15 rows up are fitted, and clumps only
  // up to 70.
  const i32 least = std::max(min_size, rounded(LEAST_FITTED_HEIGHT * line.median_height));
  const i32 most = are_clumps ? static_cast<i32>(MOST_FITTED_HEIGHT * line.median_height) : 32767;
  const auto passes = [=](const FIT_ITEM& item) { return item.box_height >= least && item.box_height <= most; };
  LINE_POINTS points;
  for_those_or_all(items, passes, [&](const FIT_ITEM& item) {
    // A wide clump holds several letters.
    const i32 letters =
        are_clumps && passes(item) ? std::max(1, item.width / std::max({1, item.box_height, least})) : 1;
    // The points of a wide clump share one x, so they add weight and no slope: 90 wide and 20 high
    // counts as 4. The `clump_count` set from these points is therefore not the length of the
    // list.
    for (i32 i = 0; i < letters; ++i) {
      points.bottoms.add(item.x, item.bottom);
      points.tops.add(item.x, item.top);
    }
  });
  return points;
}

void fit_offsets(BK_LINE& line, const LINE_POINTS& points, const std::vector<FIT_ITEM>& items, i32 min_size) {
  line.bottom_offset = points.bottoms.c(line.slope);
  line.top_offset = points.tops.c(line.slope);
  line.bottom_rms = points.bottoms.rms(line.slope, line.bottom_offset);
  // There is no upper limit here, so tall clumps that were kept out of the fit still count as off
  // the line.
  const i32 least = std::max(min_size, rounded(LEAST_FITTED_HEIGHT * line.median_height));
  i32 all = 0, off = 0;
  for_those_or_all(
      items, [least](const FIT_ITEM& item) { return item.box_height >= least; },
      [&](const FIT_ITEM& item) { ++all, off += std::abs(line.bottom_at(item.x) - item.bottom) > 1; });
  line.off_line_share = all > 0 ? static_cast<f32>(off) / static_cast<f32>(all) : 1;
}

}  // namespace

void bk_line_fit_free(BK_LINE& line, i32 min_size, i32 subline) {
  const std::vector<FIT_ITEM> items = fit_items(line, subline);
  line.median_height = median_height(line, items, min_size);
  const LINE_POINTS points = gather_points(line, items, min_size);
  line.clump_count = static_cast<i32>(points.bottoms.count());
  // Without points, the slope and the offsets keep their former values.
  if (line.clump_count <= 0) return;
  line.slope = points.bottoms.m();
  fit_offsets(line, points, items, min_size);
}

void bk_line_fit(BK_LINE& line, i32 min_size, i32 subline) {
  if (line.baseboxes.empty()) measure_extent(line);
  const std::vector<FIT_ITEM> items = fit_items(line, subline);
  line.median_height = median_height(line, items, min_size);
  const LINE_POINTS points = gather_points(line, items, min_size);
  // Both sums are replaced, dropping what bk_line_add_clump_fitted had gathered.
  line.bottom_fit = line.saved_bottom_fit = points.bottoms;
  line.top_fit = points.tops;
  line.clump_count = static_cast<i32>(points.bottoms.count());
  if (line.clump_count > 0) fit_offsets(line, points, items, min_size);
}

void bk_line_set_slope(BK_LINE& line, f64 slope) {
  const LINLSQ& bottoms = line.bottom_fit.count() > 0 ? line.bottom_fit : line.saved_bottom_fit;
  line.slope = slope;
  line.bottom = line.bottom_offset = bottoms.c(slope);
  line.bottom_rms = bottoms.rms(slope, line.bottom_offset);
  line.top = line.top_offset = line.top_fit.c(slope);
}

void bk_line_fit_band(BK_LINE& line, i32 x, f64 height) {
  line.top = 32767, line.bottom = -32767;
  for (const CLUMP* clump : line.clumps) {
    // Moves the clump along the slope to x: 200 columns to the right at a slope of 0.05 takes off
    // 10 rows.
    const f64 drift = (clump->box.x0 - x) * line.slope;
    bk_line_widen_band(line, clump->band_top - drift, clump->band_bottom - drift, height);
  }
}

// The top is settled first, as the bottom is measured from it. With a height of 30, a band from
// 100 to 125 and a clump from 80 to 140 give 80 to 125: the limit would be 110, but the band does
// not shrink. The result thus depends on the order of the clumps.
void bk_line_widen_band(BK_LINE& line, f64 top, f64 bottom, f64 height) {
  if (top < line.top && line.bottom - line.top < height) line.top = top;
  if (bottom > line.bottom)
    line.bottom = bottom - line.top >= height ? std::max(line.bottom, line.top + height) : bottom;
}

// --- Measures ---

f64 bk_line_overlap(const BK_LINE& a, const BK_LINE& b) {
  // The middle of the shared columns, or of the space between lines that share none: 0 to 300 and
  // 200 to 600 meet at 250.
  const f64 x = (std::max(a.left, b.left) + std::min(a.right, b.right)) * 0.5;
  return std::min(a.bottom_at(x), b.bottom_at(x)) - std::max(a.top_at(x), b.top_at(x));
}

i32 bk_line_vertical_gap(const BK_LINE& line, i32 x_from, i32 x_to, i32 y) {
  i32 least = 2147483647;
  for (const CLUMP* clump : line.clumps) {
    const I2BOX& box = clump->box;
    if (box.x0 > x_to) break;
    // For y = 100, a clump from 60 to 90 gives 10, one from 120 to 140 gives 20, and one from 80
    // to 130 gives -20, which wins as the least.
    if (box.x1 >= x_from) least = std::min(least, box.y1 < y ? y - box.y1 : box.y0 - y);
  }
  return least;
}

// Only the clumps turn. The line's extent, slope and fits still describe the page as it was, and
// need to be measured anew.
void bk_line_turn_clumps(BK_LINE& line, I2COORD extent) {
  for (const auto list : {&line.clumps, &line.underlines, &line.set_apart})
    for (CLUMP* clump : *list) box_rotate_right_b(*clump, extent);
}

void bk_line_turn_clumps_left(BK_LINE& line, I2COORD extent) {
  for (const auto list : {&line.clumps, &line.underlines, &line.set_apart})
    for (CLUMP* clump : *list) clump_rotate_left(*clump, extent);
}

}  // namespace zenk
