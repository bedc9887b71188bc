// Line bodies against the clumps around them: the neighbours' vote, dots, and free strips above and below.
#pragma once

#include "Engine/pparse/neighbours/neighbour_grid.h"

namespace zenk {

class ParseView;

// Sets line_vote, line_score, quarter_height and the LIKE_LINE flags of every clump in the grid.
void nhood_check_lines(NHOOD_GRAPH& graph);

// Its steps for one clump; the view (or null) shows how the others were taken.
void line_vote_neighbours(const NHOOD_GRAPH& graph, CLUMP& clump, ParseView* view = nullptr);
void line_greenbelt_check(const NHOOD_GRAPH& graph, CLUMP& clump, ParseView* view = nullptr);

}  // namespace zenk
