// The straight lines along the bottoms and the tops of a text line's clumps, and the sums that are kept for them.
//
// Both have one slope. `min_size` is the region's: lower clumps do not count, unless there are no others. A fit takes
// all base boxes of the line, or those of one subline (`subline` >= 0), or the clumps when there are no base boxes.
#pragma once

#include <memory>

#include "Engine/blocking/records/line_blocking.h"
#include "host/base/types.h"

namespace zenk {

// Puts the clump, which stands in no list, into its place from left to right.
void bk_line_add_clump(BK_LINE& line, std::unique_ptr<CLUMP> clump);
// The same while lines are being found: the fits follow at once. `is_alnum` as clump_is_alnum_letter; what is deeper
// than `max_depth` pixels does not pull an uncertain line down.
void bk_line_add_clump_fitted(BK_LINE& line, std::unique_ptr<CLUMP> clump, bool is_alnum, i32 min_size, i32 max_depth);
std::unique_ptr<CLUMP> bk_line_remove_clump(BK_LINE& line, CLUMP& clump);
void bk_line_drop_empty_clumps(BK_LINE& line);  // deletes those without outlines
void bk_line_count_alnum(BK_LINE& line);

void bk_line_fit_free(BK_LINE& line, i32 min_size, i32 subline = -1);  // finds the slope, too
void bk_line_fit(BK_LINE& line, i32 min_size, i32 subline = -1);       // with the line's slope
void bk_line_set_slope(BK_LINE& line, f64 slope);                      // offsets from the sums of the last bk_line_fit
// Sets `top` and `bottom` to the band of the line at x.
void bk_line_fit_band(BK_LINE& line, i32 x, f64 height);
// Widens that band by a clump's. It grows up while it is lower than `height`, and down until it has that height.
void bk_line_widen_band(BK_LINE& line, f64 top, f64 bottom, f64 height);

// Rows that both lines share, where they stand side by side; negative: the gap.
f64 bk_line_overlap(const BK_LINE& a, const BK_LINE& b);
// From y to the nearest clump between two x; negative inside one, 2147483647 when there is none.
i32 bk_line_vertical_gap(const BK_LINE& line, i32 x_from, i32 x_to, i32 y);

// Turn all clumps of the line by a quarter to the right; `extent` is the page's size before the turn.
void bk_line_turn_clumps(BK_LINE& line, I2COORD extent);
void bk_line_turn_clumps_left(BK_LINE& line, I2COORD extent);

}  // namespace zenk
