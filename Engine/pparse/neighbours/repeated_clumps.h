// Rows of dots and dashes, and columns of short strokes: small clumps of one size at an even pitch.
#pragma once

#include "Engine/pparse/neighbours/neighbour_grid.h"

namespace zenk {

class ParseView;

// Marks their members with ROW_RUN, COLUMN_RUN and, for long runs, the SURE flags.
void find_bucket_repeats(NHOOD_GRAPH& graph);

// The same from one clump; the view (or null) shows what was looked at.
void find_row_repeats(const NHOOD_GRAPH& graph, CLUMP& clump, ParseView* view = nullptr);
void find_column_repeats(const NHOOD_GRAPH& graph, CLUMP& clump, ParseView* view = nullptr);

}  // namespace zenk
