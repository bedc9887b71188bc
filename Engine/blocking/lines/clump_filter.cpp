/*
 * Splits a region's clumps by height into text, small and large, around the median height of its
 * likely letters. filter does the work for both ways to measure height; filter_clumps runs it on
 * bands and stores the sizes in the BK_REGN. Sizes are taken from all clumps before any is moved,
 * and the text list never ends empty unless it began so.
 */
#include "Engine/blocking/lines/clump_filter.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "Engine/blocking/lines/dashed_number.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

bool is_dashed(const DLIST<CLUMP>& clumps) {
  constexpr i32 MOST = 5;
  if (clumps.size() < 3 || clumps.size() > MOST) return false;
  std::vector<const CLUMP*> row(clumps.begin(), clumps.end());
  std::ranges::sort(row, {}, [](const CLUMP* clump) { return clump->box.x0; });
  return is_dashed_number(row, 0, MAX_IMAGE_SIDE);
}

template <class HEIGHT>
CLUMP_SIZES filter(DLIST<CLUMP>& clumps, DLIST<CLUMP>& small, DLIST<CLUMP>& large, HEIGHT height_of) {
  constexpr i32 MOST_MIN_SIZE = 9, LEAST_FOR_MEDIAN = 17;  // pixels
  constexpr f64 BAND_WIDTH = 0.6;
  CLUMP_SIZES sizes;
  i32 highest = 0;
  i64 sum = 0;
  for (const CLUMP* clump : clumps) {
    highest = std::max(highest, height_of(*clump));
    sum += height_of(*clump);
    sizes.left_x = std::min<i32>(sizes.left_x, clump->box.x0);
  }
  sizes.min_size = std::min(highest / 2, MOST_MIN_SIZE);
  // Past this point there is a mean to divide; an empty list keeps the default med_size of 1.
  if (clumps.empty()) return sizes;

  // Letters of repeated rows are no text of the region's size as often as not.
  const i64 mean = sum / clumps.size();
  // Of "- 2 -" the dashes say nothing about it.
  const i32 least = is_dashed(clumps) ? highest / 2 : LEAST_FOR_MEDIAN < mean / 2 ? LEAST_FOR_MEDIAN : sizes.min_size;
  HISTOGRAM all, plain;
  all.set_min_max(0, highest);
  plain.set_min_max(0, highest);
  for (const CLUMP* clump : clumps) {
    const i32 height = height_of(*clump);
    // Outside dashed numbers, a mean of 40 lets heights from 17 count, and a mean of 30 those from
    // min_size, at most 9. The tallest clump always passes, so the median has at least one height
    // to work with.
    if (height < least) continue;
    all.add(height);
    if (!clump_test_flags(*clump, CLUMP::ROW_RUN)) plain.add(height);
  }
  const i32 median = static_cast<i32>((plain.total_count() > 0 ? plain : all).median());

  i32 nearest = 2147483646;
  for (const CLUMP* clump : clumps) nearest = std::min(nearest, std::abs(height_of(*clump) - median));
  // A median of 20 keeps heights from 8 to 32. If it falls between two groups, say at 30 for
  // heights of 10 and 50, nearest + 1 widens the band to 9 to 51, so that the nearest clump stays.
  const i32 most_above = std::max(static_cast<i32>(std::ceil((1 + BAND_WIDTH) * median)) - median, nearest + 1);
  const i32 most_below = std::max(median - static_cast<i32>(std::floor((1 - BAND_WIDTH) * median)), nearest + 1);
  for (DLIST_ITERATOR clump(clumps); *clump;) {
    const i32 height = height_of(**clump);
    if (height > median + most_above)
      large.append_at_end(clump.remove());
    else if (height < median - most_below)
      small.append_at_end(clump.remove());
    else
      ++clump;
  }
  sizes.med_size = std::max(median, 1);
  return sizes;
}

}  // namespace

CLUMP_SIZES filter_by_height(DLIST<CLUMP>& clumps, DLIST<CLUMP>& small, DLIST<CLUMP>& large) {
  return filter(clumps, small, large, band_height);
}
CLUMP_SIZES filter_by_box_height(DLIST<CLUMP>& clumps, DLIST<CLUMP>& small, DLIST<CLUMP>& large) {
  return filter(clumps, small, large, [](const CLUMP& clump) { return clump.box.height(); });
}

void filter_clumps(std::span<POLY_REGN* const> regions) {
  for (POLY_REGN* region : regions) {
    BK_REGN& text = make_blocking_record(*region);
    const CLUMP_SIZES sizes = filter_by_height(region->clumps, text.small_clumps, text.large_clumps);
    text.med_size = sizes.med_size;
    text.min_size = sizes.min_size;
    text.left_x = sizes.left_x;
  }
}

}  // namespace zenk
