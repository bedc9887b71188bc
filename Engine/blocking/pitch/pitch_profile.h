// What the columns of a line say about its pitch: where letters begin and end, where gaps are, and where a letter may
// be cut.
//
// BK_LINE::profile holds for each column the height of the ink above it, the heights of the clumps that begin or end
// there, negative in gaps, and the strength of cuts.
#pragma once

#include "Engine/blocking/records/region_blocking.h"
#include "host/base/types.h"

namespace zenk {

void bk_line_column_profile(BK_LINE& line, i32 x_resolution);
// Marks the columns of the chop points that the line's letters have by now.
void bk_line_mark_chop_columns(BK_LINE& line);

// Bounds for the pitch of a region: by the widths of letters that are read, else by its gaps. Builds the profiles.
void estimate_pitch_range(POLY_REGN& region, i32 x_resolution);

// Counts characters, the gaps between words, and the thin gaps that the dots of a matrix printer leave in letters.
void count_dot_matrix_gaps(POLY_REGN& region);

}  // namespace zenk
