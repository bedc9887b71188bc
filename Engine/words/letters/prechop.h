// Mends the letters of a region before there are words: touching ones are cut apart, broken ones put together, and
// marks that were read one by one become the quotes, bullets and fractions that they are.
#pragma once

#include <span>

#include "host/base/types.h"

namespace zenk {

struct CLUMP;
struct POLY_REGN;

// `total_clumps` is that of all regions, for the progress: 20 to 24 percent.
void fix_and_prechop_regions(i32 total_clumps, std::span<POLY_REGN* const> regions);

// What became of a region's letters.
struct PRECHOP_COUNTS {
  i32 split = 0;  // broken ones that were joined
  i32 join = 0;   // touching ones that were cut
  i32 kept = 0;
  i32 width_sum = 0;  // of those that were kept
};
// Sets joininess, splittiness and the usual letter width of the region.
void region_width_estimate(const PRECHOP_COUNTS& counts, POLY_REGN& region);
// Counts a clump of fixed pitch, which is left as it is. `next` may be null.
void count_marked_clump(const CLUMP& clump, const CLUMP* next, PRECHOP_COUNTS& counts);

// Where the clump begins a stretch of doubtful letters: joins those of them that are parts of one letter, as all of
// them read best. `clump` becomes the last letter of the stretch: another one may begin there. False when nothing was
// joined.
bool try_join(CLUMP*& clump, POLY_REGN& region);

}  // namespace zenk
