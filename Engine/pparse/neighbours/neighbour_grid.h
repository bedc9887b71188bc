// The neighbourhood of clumps: a region's clumps in buckets of 16 x 16 pixels, so that a search looks at a few of them.
//
// While a region is searched the grid owns its clumps. They come from the region's list and go back to it in bucket
// order; what is still in the grid when it ends is deleted with it. Buckets lie side by side in one array, so a search
// reads a short run of it for each row of buckets.
#pragma once

#include <span>
#include <type_traits>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Engine/pparse/records/axis.h"
#include "host/base/geometry.h"

namespace zenk {

inline constexpr i32 BUCKET_SIZE = 16;  // pixels
inline constexpr i8 EMPTY_BUCKET = -128;

// What is known of a clump in both directions, while its twin stands in the turned grid.
struct NHOOD_LINK final : CLUMP_PAIR {
  enum KIND : u8 { UNDECIDED, HORIZONTAL, VERTICAL };

  NHOOD_LINK *left = nullptr, *right = nullptr;  // nearest neighbours in its line,
  NHOOD_LINK *up = nullptr, *down = nullptr;     // and in its column
  u8 kind = UNDECIDED;
  u16 strength = 0;  // of that decision, 0 to 100
  I2BOX work_box;    // the clump as the search for directions sees it
  I2BOX free_box;    // up to the next obstacles
};
inline int link_kind(const NHOOD_LINK& link) { return link.kind; }
inline void link_set_kind(NHOOD_LINK& link, int kind) { link.kind = static_cast<u8>(kind & 3); }
inline NHOOD_LINK* clump_link(const CLUMP& clump) { return static_cast<NHOOD_LINK*>(clump.neighbour_link); }

// Where a search looks: an area of the page, and the buckets whose clumps may reach into it.
struct NHOOD_WINDOW {
  i32 left = 0, right = 0, top = 0, bottom = 0;  // pixels, ends included
  // Buckets, the last ones included; there are none when a first lies behind its last.
  i32 first_col = 0, last_col = -1, first_row = 0, last_row = -1;
  i32 window_height = 0;  // of the box that it was made for, at least 20

  bool same_buckets(const NHOOD_WINDOW& b) const {
    return first_col == b.first_col && last_col == b.last_col && first_row == b.first_row && last_row == b.last_row;
  }
};

// A clump as it is filed: searches look at the clump itself only when its box is of interest.
struct NHOOD_ENTRY {
  I2BOX box;
  CLUMP* clump = nullptr;  // null: taken out
};
inline NHOOD_ENTRY entry_of(CLUMP& clump) { return {clump.box, &clump}; }

// How far text reaches for its like, in clump sizes.
struct SEARCH_REACH {
  f64 along, across;  // its line
  f64 narrow;         // across it: lines beyond that stand well apart
};
SEARCH_REACH search_reach(u32 flags);  // DECOMP_FLAGs

struct NHOOD_GRAPH {
  // `weak_peaks`: few letters make a line, as in PDF pages. `flags` are DECOMP_FLAGs.
  NHOOD_GRAPH(const I2BOX& box, i32 dpi, bool weak_peaks, u32 flags);

  const I2BOX box;
  const i32 dpi;
  const i32 cols, rows;       // buckets
  OWNED_DLIST<CLUMP> clumps;  // as they were filed
  std::vector<NHOOD_ENTRY>
      entries;                   // the same by buckets, row by row. Who changes or unlinks a clump does so here, too
  std::vector<u32> starts;       // of each bucket in `entries`, and the end
  std::vector<i8> bucket_means;  // mean line_score of each bucket; EMPTY_BUCKET

  f64 search_x = 0, search_y = 0, search_narrow = 0;  // the SEARCH_REACH along and across, and the narrow one
  f64 greenbelt = 0;                                  // strip beside a line that has to be free

  // Pixels, scaled with the resolution; the values at 300 dpi stand behind them.
  i32 small_height = 0;    // 16
  i32 profile_height = 0;  // 40: larger clumps take no part in the profile
  i32 sure_band = 0;       // 50
  i32 extension_base = 0;  // 16
  i32 min_gap = 0;         // 7
  i32 min_peak = 0;        // 16; 5 for weak peaks
  i32 gap_band = 0;        // 45

  // Line bodies: for each bucket its 16 pixel rows, each with the widths of the clumps there added up to at most 255.
  std::vector<u8> strip_profile;
  std::vector<i32> row_profile;  // sums over the buckets of the last search, from their top row on
  NHOOD_WINDOW profile_key;      // these buckets

  std::size_t bucket_index(i32 col, i32 row) const {
    return static_cast<std::size_t>(row) * static_cast<u32>(cols) + static_cast<u32>(col);
  }
  // What is filed in some buckets of a row, the last one included.
  std::span<const NHOOD_ENTRY> entries_in(i32 first_col, i32 last_col, i32 row) const {
    const u32 start = starts[bucket_index(first_col, row)];
    return std::span(entries).subspan(start, starts[bucket_index(last_col, row) + 1] - start);
  }
  std::span<NHOOD_ENTRY> entries_in(i32 first_col, i32 last_col, i32 row) {
    const u32 start = starts[bucket_index(first_col, row)];
    return std::span(entries).subspan(start, starts[bucket_index(last_col, row) + 1] - start);
  }
};

// --- Clumps in and out ---

// Less than a short chain of ink. Specks take no part in the first search, and none in the turned one.
bool is_speck(const CLUMP& clump);

// Files the clumps that are more than specks; the others stay in the list.
void nhood_insert_clumps(DLIST<CLUMP>& clumps, NHOOD_GRAPH& graph, u32 flags);
// Files all, with the line score of the buckets around them.
void nhood_reinsert_clumps(DLIST<CLUMP>& clumps, NHOOD_GRAPH& graph);
// Empties the grid. Clumps whose first outline is no clump's any more are deleted.
void nhood_return_clumps(NHOOD_GRAPH& graph, DLIST<CLUMP>& clumps);
// The same, but keeps the saved bodies; whether any clump runs vertically.
bool nhood_return_clumps_flagged(NHOOD_GRAPH& graph, DLIST<CLUMP>& clumps);
void nhood_bucket_means(NHOOD_GRAPH& graph);

// --- Searches ---

// The bucket of a point; the nearest one when it lies outside the grid.
std::span<NHOOD_ENTRY> nhood_bucket_at(NHOOD_GRAPH& graph, i32 x, i32 y);
// The mean line score of the 3 x 3 buckets around a point; 0 without clumps.
i32 nhood_bucket_mean3(const NHOOD_GRAPH& graph, i32 x, i32 y);
// The surroundings of a box: its width and height, each times its factor, on either side.
NHOOD_WINDOW nhood_search_window(const NHOOD_GRAPH& graph, const I2BOX& box, f64 fx, f64 fy);
// Leaves the buckets out whose clumps all have their centres beyond `lo` or `hi` along an axis.
NHOOD_WINDOW nhood_narrowed(const NHOOD_GRAPH& graph, NHOOD_WINDOW window, Axis axis, i32 lo, i32 hi);

// The clump nearest to `from` whose centre lies between `from` and `to` along the axis, ends excluded, and within
// [lo, hi] across it. With `need_overlap` it shares rows (of axis X) with the given one. Null: none.
const NHOOD_ENTRY* nhood_nearest(const NHOOD_GRAPH& graph, Axis axis, const NHOOD_ENTRY& clump, bool need_overlap,
                                 i32 from, i32 to, i32 lo, i32 hi);
inline const NHOOD_ENTRY* nhood_nearest_sideways(const NHOOD_GRAPH& graph, const NHOOD_ENTRY& clump, bool need_overlap,
                                                 i32 from, i32 to, i32 lo, i32 hi) {
  return nhood_nearest(graph, Axis::X, clump, need_overlap, from, to, lo, hi);
}
inline const NHOOD_ENTRY* nhood_nearest_vertical(const NHOOD_GRAPH& graph, const NHOOD_ENTRY& clump, bool need_overlap,
                                                 i32 from, i32 to, i32 lo, i32 hi) {
  return nhood_nearest(graph, Axis::Y, clump, need_overlap, from, to, lo, hi);
}

// Calls visit(entry) for what is filed in the buckets of a window, in bucket order. A visitor that returns bool ends
// the walk with false.
template <class GRAPH, class VISIT>
void for_each_entry(GRAPH& graph, const NHOOD_WINDOW& window, VISIT&& visit) {
  if (window.first_col > window.last_col) return;
  for (i32 row = window.first_row; row <= window.last_row; ++row)
    for (auto& entry : graph.entries_in(window.first_col, window.last_col, row)) {
      if (!entry.clump) continue;
      if constexpr (std::is_same_v<decltype(visit(entry)), bool>) {
        if (!visit(entry)) return;
      } else {
        visit(entry);
      }
    }
}
// The same with the clumps, of a window or of the whole grid.
template <class VISIT>
void for_each_clump(const NHOOD_GRAPH& graph, const NHOOD_WINDOW& window, VISIT&& visit) {
  for_each_entry(graph, window, [&visit](const NHOOD_ENTRY& entry) { return visit(*entry.clump); });
}
template <class VISIT>
void for_each_clump(const NHOOD_GRAPH& graph, VISIT&& visit) {
  for_each_clump(graph, NHOOD_WINDOW{.last_col = graph.cols - 1, .last_row = graph.rows - 1}, visit);
}

}  // namespace zenk
