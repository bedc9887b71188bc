// Cutting a text line in two, and folding one line into another, with all that hangs on them.
#pragma once

#include <memory>

#include "Engine/blocking/records/line_blocking.h"
#include "host/base/types.h"

namespace zenk {

// Moves the clump and all behind it into a new line, in no list yet. Both take the slope, and are to be fitted. Null,
// and nothing happens, at the first clump.
std::unique_ptr<LINE_REC> bk_line_split_at(BK_LINE& line, CLUMP& clump, f64 slope);

// Folds the second line into the first one; it is left without clumps. Bands that are taller than `most_height`
// together end between the two.
void bk_line_merge(BK_LINE& line, BK_LINE& merged, f64 most_height);

// Moves what lies wholly below the line into a new one, in no list yet; null when no clump of some height does.
// min_size and max_depth as for bk_line_add_clump_fitted.
std::unique_ptr<LINE_REC> bk_line_peel_low_clumps(BK_LINE& line, i32 min_size, i32 max_depth);

// Move clumps of the second line into the first one: those that stand close to its letters, or all, with these flags.
// How many moved.
i32 bk_line_take_interlopers(BK_LINE& line, BK_LINE& other);
i32 bk_line_take_all_clumps(BK_LINE& line, u32 clump_flags, BK_LINE& other);

}  // namespace zenk
