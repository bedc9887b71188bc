// Keeps bitmaps of 32 rows, and packs those that nobody looks at when memory is short.
//
// A packed bitmap begins with the places of its rows, 32 numbers of 16 bits; the run lengths of the rows follow. Paper
// takes no room of its own: an empty row points at the zero with which the stream before it ends.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "host/base/types.h"

namespace zenk {

struct CACHED_BITMAP {
  static constexpr std::size_t ROWS = 32;

  std::size_t row_bytes = 0;
  std::vector<u8> bytes;  // the rows, or what they are packed into
  bool is_packed = false;
  bool is_in_use = false;  // stays as it is

  // Nothing when a packed bitmap is damaged.
  std::optional<std::vector<u8>> rows() const;
};

struct BITMAP_CACHE_CONTEXT {
  std::vector<CACHED_BITMAP> bitmaps;
  std::size_t next = 0;  // the first one that packing has not looked at
};
// The second context is packed only for those who allow it.
using BITMAP_CACHE = std::array<BITMAP_CACHE_CONTEXT, 2>;

// Packs up to 8 bitmaps and goes on behind them the next time; how many. What would hardly become smaller stays.
int cache_pack(BITMAP_CACHE_CONTEXT& context);

// True when there is more memory than before, so that the caller may ask for it once more.
bool cache_make_room(BITMAP_CACHE& cache, bool with_second);

// --- How long the runs of a bitmap are ---

struct RUN_HISTOGRAMS {
  std::vector<i32> paper, ink;  // by length; the last bucket holds all longer runs, too

  explicit RUN_HISTOGRAMS(std::size_t buckets) : paper(buckets), ink(buckets) {}
  void add(const CACHED_BITMAP& packed);
};

// Less than one run of 20 is shorter than 4 pixels.
bool hist_few_short_runs(std::span<const i32> histogram);

struct RUN_SUMMARY {
  i32 total = 0, most_common = 0;
  i32 mean = 0;  // in tenths of a pixel
};
RUN_SUMMARY hist_summary(std::span<const i32> histogram);

}  // namespace zenk
