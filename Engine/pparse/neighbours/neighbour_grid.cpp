/*
 * Files clumps by the centres of their boxes and answers searches among them. A linked list owns
 * the clumps, while an array repeats their boxes in bucket order, and the searches read that
 * array. Filing and returning change the list first and then rebuild the array in one go, so no
 * search may run between the two. Scores also pass through the buckets: means are taken from
 * clumps already filed, and clumps filed later start with the means around them.
 */
#include "Engine/pparse/neighbours/neighbour_grid.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

constexpr i32 SPECK_STEPS = 11;        // outlines with fewer are specks
constexpr f32 BAR_SHAPE = 1.5F;        // shape factor up to which a clump may be a plain dot or bar
constexpr i32 LEAST_WINDOW_SIZE = 20;  // pixels
constexpr i32 BASE_DPI = 300;

// Even an empty extent gets one bucket, so the clamps below have a valid range: 0 and 15 give 1,
// 16 gives 2.
i32 buckets_over(i32 extent) { return std::max(extent, 0) / BUCKET_SIZE + 1; }

i32 bucket_col(const NHOOD_GRAPH& graph, i32 x) {
  return std::clamp((x - graph.box.x0) / BUCKET_SIZE, 0, graph.cols - 1);
}
i32 bucket_row(const NHOOD_GRAPH& graph, i32 y) {
  return std::clamp((y - graph.box.y0) / BUCKET_SIZE, 0, graph.rows - 1);
}

i32 box_centre(const I2BOX& box, Axis axis) { return (box_lo(box, axis) + box_hi(box, axis)) / 2; }

std::size_t bucket_of(const NHOOD_GRAPH& graph, const I2BOX& box) {
  return graph.bucket_index(bucket_col(graph, box_centre(box, Axis::X)), bucket_row(graph, box_centre(box, Axis::Y)));
}

// Sorts the clumps into their buckets by counting: O(clumps + buckets).
void fill_buckets(NHOOD_GRAPH& graph) {
  std::vector<u32>& starts = graph.starts;
  std::fill(starts.begin(), starts.end(), 0);
  for (const CLUMP* clump : graph.clumps) ++starts[bucket_of(graph, clump->box)];
  u32 end = 0;
  // Turns counts into ends; the filling below then counts each end down to its start. With 2, 0
  // and 1 clumps in three buckets the array goes from 2, 0, 1, 0 to 2, 2, 3, 3 and finishes as 0,
  // 2, 2, 3.
  for (u32& start : starts) start = end += start;
  graph.entries.resize(end);
  // Buckets fill from their ends, so walking the list backwards keeps its order within each
  // bucket.
  for (CLUMP* clump = graph.clumps.back(); clump; clump = graph.clumps.get_prev(clump))
    graph.entries[--starts[bucket_of(graph, clump->box)]] = {clump->box, clump};
}

// Leaves `entries` and `starts` as they were: callers file many clumps and then rebuild once with
// fill_buckets.
void file_clump(DLIST<CLUMP>& clumps, CLUMP& clump, NHOOD_GRAPH& graph) {
  clumps.unlink(&clump);
  clump.quarter_height = -1;
  graph.clumps.append_at_end(&clump);
}

// Calls done(clump) for each one that goes back.
template <class DONE>
void empty_grid(NHOOD_GRAPH& graph, DLIST<CLUMP>& clumps, DONE&& done) {
  // The walk follows `entries` and not the list, so clumps can be unlinked and deleted on the way.
  for_each_clump(graph, [&](CLUMP& clump) {
    graph.clumps.unlink(&clump);
    if (!clump.outlines.empty() && !poly_test_flag(*clump.outlines.front(), POLY_CLUMP)) {
      delete &clump;
      return;
    }
    done(clump);
    clumps.append_at_end(&clump);
  });
  // Until this rebuild the entries still point to clumps that were deleted or handed back.
  fill_buckets(graph);
}

template <Axis AXIS>
i32 bucket_at(const NHOOD_GRAPH& graph, i32 at) {
  return AXIS == Axis::X ? bucket_col(graph, at) : bucket_row(graph, at);
}

// Goes through the lines of buckets from `from` towards `to`, in either direction, and stops after
// the first that yields a clump, since centres in later ones lie further on. Only clumps within
// that line of buckets compete with each other.
template <Axis AXIS>
const NHOOD_ENTRY* nearest(const NHOOD_GRAPH& graph, const NHOOD_ENTRY& clump, bool need_overlap, i32 from, i32 to,
                           i32 lo, i32 hi) {
  constexpr Axis SIDE = across(AXIS);
  const i32 step = to > from ? 1 : -1;
  const i32 least = std::min(from, to), most = std::max(from, to);
  const I2BOX own = clump.box;
  const NHOOD_ENTRY* best = nullptr;
  i32 best_overlap = 0, limit = to;
  const auto consider = [&](const NHOOD_ENTRY& other) {
    const i32 at = box_centre(other.box, AXIS), lane = box_centre(other.box, SIDE);
    // Most fail here, and none can foretell at which test: one branch for all of them.
    if (!((at > least) & (at < most) & (lane >= lo) & (lane <= hi))) return;
    const i32 overlap = box_overlap(other.box, own, SIDE);
    if ((need_overlap && overlap < 1) || other.clump == clump.clump || !other.clump) return;
    // Of two that stand one above the other the one that shares more rows is the neighbour.
    const bool beside_best = best && box_overlap(other.box, best->box, AXIS) >= 0;
    // `step` lets one test serve both directions. Searching from 200 down to 100, a centre at 150
    // gives (100 - 150) * -1 = 50 and is taken; one at 140 then gives (150 - 140) * -1 = -10 and
    // is passed over.
    if (beside_best ? overlap <= best_overlap : (limit - at) * step <= 0) return;
    best = &other;
    best_overlap = overlap;
    limit = at;
  };
  const i32 last = bucket_at<AXIS>(graph, to), first_lane = bucket_at<SIDE>(graph, lo),
            last_lane = bucket_at<SIDE>(graph, hi);
  for (i32 i = bucket_at<AXIS>(graph, from); (last - i) * step >= 0 && !best; i += step) {
    if constexpr (AXIS == Axis::X) {
      for (i32 row = first_lane; row <= last_lane; ++row)
        for (const NHOOD_ENTRY& other : graph.entries_in(i, i, row)) consider(other);
    } else if (first_lane <= last_lane) {
      // A row of buckets is one run of the array, so a single read covers all lanes. With the
      // lanes reversed its unsigned length could wrap round, hence the test before it.
      for (const NHOOD_ENTRY& other : graph.entries_in(first_lane, last_lane, i)) consider(other);
    }
  }
  return best;
}

}  // namespace

SEARCH_REACH search_reach(u32 flags) {
  if (!(flags & DECOMP_EAST_ASIAN))
    return {edges_neighbour_search_Latin_x, edges_neighbour_search_Latin_y, edges_neighbour_search_narrow_Latin};
  // Small letters are half as high as East Asian characters, but words of them stand on such pages, too.
  return {std::max<f64>(edges_neighbour_search_Chinese_x, edges_neighbour_search_Latin_x),
          edges_neighbour_search_Chinese_y, edges_neighbour_search_narrow_Chinese};
}

// `cols` and `rows` must stay declared before the vectors, whose sizes are computed from them. The
// extra start, like the others, is 0, so a new grid reads as empty buckets.
NHOOD_GRAPH::NHOOD_GRAPH(const I2BOX& area, i32 resolution, bool weak_peaks, u32 flags)
    : box(area),
      dpi(resolution),
      cols(buckets_over(area.width())),
      rows(buckets_over(area.height())),
      starts(bucket_index(0, rows) + 1),
      bucket_means(bucket_index(0, rows), EMPTY_BUCKET) {
  const SEARCH_REACH reach = search_reach(flags);
  search_x = reach.along;
  search_y = reach.across;
  search_narrow = reach.narrow;
  greenbelt = flags & DECOMP_EAST_ASIAN ? edges_neighbour_greenbelt_Chinese : edges_neighbour_greenbelt_Latin;

  // Rounds to the nearest pixel: 16 at 200 dpi is (3200 + 150) / 300 = 11.
  const auto scaled = [resolution](i32 pixels) { return (pixels * resolution + BASE_DPI / 2) / BASE_DPI; };
  small_height = scaled(16);
  profile_height = scaled(40);
  sure_band = scaled(50);
  extension_base = scaled(16);
  min_gap = scaled(7);
  min_peak = scaled(weak_peaks ? 5 : 16);
  gap_band = scaled(45);
}

bool is_speck(const CLUMP& clump) { return clump.outlines.empty() || clump.outlines.front()->count < SPECK_STEPS; }

void nhood_insert_clumps(DLIST<CLUMP>& clumps, NHOOD_GRAPH& graph, u32 flags) {
  const bool leave_bars = flags & DECOMP_VERTICAL;
  for (CLUMP *clump = clumps.front(), *next = nullptr; clump; clump = next) {
    // Taken before filing, which moves the clump into another list.
    next = clumps.get_next(clump);
    if (is_speck(*clump) || (leave_bars && clump_shape_factor(*clump) <= BAR_SHAPE)) continue;
    file_clump(clumps, *clump, graph);
  }
  fill_buckets(graph);
}

void nhood_reinsert_clumps(DLIST<CLUMP>& clumps, NHOOD_GRAPH& graph) {
  while (CLUMP* clump = clumps.front()) {
    const I2BOX& box = clump->box;
    // Reads means that filing does not alter, so the order of the clumps does not matter;
    // nhood_bucket_means has to run before.
    const i32 score = nhood_bucket_mean3(graph, box_centre(box, Axis::X), box_centre(box, Axis::Y));
    clump->line_score = clump->line_vote = static_cast<i16>(score);
    file_clump(clumps, *clump, graph);
  }
  fill_buckets(graph);
}

void nhood_return_clumps(NHOOD_GRAPH& graph, DLIST<CLUMP>& clumps) {
  empty_grid(graph, clumps, [](CLUMP& clump) { clump.body_top_saved = clump.body_bottom_saved = NOT_SET; });
}

bool nhood_return_clumps_flagged(NHOOD_GRAPH& graph, DLIST<CLUMP>& clumps) {
  bool vertical = false;
  // Deleted clumps never get here, so they have no say in the result.
  empty_grid(graph, clumps, [&vertical](CLUMP& clump) { vertical |= clump_test_flags(clump, CLUMP::VERTICAL); });
  return vertical;
}

void nhood_bucket_means(NHOOD_GRAPH& graph) {
  for (std::size_t i = 0; i < graph.bucket_means.size(); ++i) {
    i32 sum = 0, count = 0;
    for (u32 k = graph.starts[i]; k < graph.starts[i + 1]; ++k)
      if (const CLUMP* clump = graph.entries[k].clump) sum += clump->line_score, ++count;
    // The clamp stops at -127 because -128 marks a bucket without clumps.
    graph.bucket_means[i] = count ? static_cast<i8>(std::clamp(sum / count, -127, 127)) : EMPTY_BUCKET;
  }
}

std::span<NHOOD_ENTRY> nhood_bucket_at(NHOOD_GRAPH& graph, i32 x, i32 y) {
  const i32 col = bucket_col(graph, x);
  return graph.entries_in(col, col, bucket_row(graph, y));
}

// Each bucket counts once, however many clumps it holds: one clump of score 8 beside a bucket of
// nine with score 2 gives 5. Empty buckets are left out instead of counting as 0.
i32 nhood_bucket_mean3(const NHOOD_GRAPH& graph, i32 x, i32 y) {
  const i32 col = bucket_col(graph, x), row = bucket_row(graph, y);
  i32 sum = 0, count = 0;
  for (i32 r = std::max(row - 1, 0); r <= std::min(row + 1, graph.rows - 1); ++r)
    for (i32 c = std::max(col - 1, 0); c <= std::min(col + 1, graph.cols - 1); ++c) {
      const i8 mean = graph.bucket_means[graph.bucket_index(c, r)];
      if (mean != EMPTY_BUCKET) sum += mean, ++count;
    }
  return count ? sum / count : 0;
}

NHOOD_WINDOW nhood_search_window(const NHOOD_GRAPH& graph, const I2BOX& box, f64 fx, f64 fy) {
  const i32 height = std::max(box.height(), LEAST_WINDOW_SIZE);
  // Width counts for no more than height, so a long clump does not look further than a letter: 100
  // wide and 30 high, it reaches 30 * fx to each side. Height is raised to 20 first, as the clamp
  // needs its upper bound no lower than its lower one.
  const i32 width = std::clamp(box.width(), LEAST_WINDOW_SIZE, height);
  NHOOD_WINDOW window;
  window.window_height = height;
  window.left = static_cast<i32>(box.x0 - width * fx);
  window.right = static_cast<i32>(box.x1 + width * fx);
  window.top = static_cast<i32>(box.y0 - height * fy);
  window.bottom = static_cast<i32>(box.y1 + height * fy);
  // Clumps are filed by their centres: wider ones reach in from further away.
  const I2BOX& all = graph.box;
  // Only the buckets are cut off at the grid's edge; the pixel limits may lie outside it.
  window.first_col = std::max((window.left - all.x0 - width) / BUCKET_SIZE, 0);
  window.last_col = std::min((window.right - all.x0 + width) / BUCKET_SIZE, graph.cols - 1);
  window.first_row = std::max((window.top - height / 2 - all.y0) / BUCKET_SIZE, 0);
  window.last_row = std::min((window.bottom + height / 2 - all.y0) / BUCKET_SIZE, graph.rows - 1);
  return window;
}

// Narrows the buckets alone and keeps the pixel limits. Buckets at the ends may still hold centres
// beyond `lo` or `hi`, so exact limits are left to the visitor.
NHOOD_WINDOW nhood_narrowed(const NHOOD_GRAPH& graph, NHOOD_WINDOW window, Axis axis, i32 lo, i32 hi) {
  if (axis == Axis::X) {
    window.first_col = std::max(window.first_col, bucket_col(graph, lo));
    window.last_col = std::min(window.last_col, bucket_col(graph, hi));
  } else {
    window.first_row = std::max(window.first_row, bucket_row(graph, lo));
    window.last_row = std::min(window.last_row, bucket_row(graph, hi));
  }
  return window;
}

// Picks the axis once here, so that the inner loops are compiled for each direction.
const NHOOD_ENTRY* nhood_nearest(const NHOOD_GRAPH& graph, Axis axis, const NHOOD_ENTRY& clump, bool need_overlap,
                                 i32 from, i32 to, i32 lo, i32 hi) {
  return axis == Axis::X ? nearest<Axis::X>(graph, clump, need_overlap, from, to, lo, hi)
                         : nearest<Axis::Y>(graph, clump, need_overlap, from, to, lo, hi);
}

}  // namespace zenk
