/*
 * These checks have empty bodies: graph, clump and view stay as they are.
 */
#include "Engine/pparse/line_body_checks.h"

namespace zenk {

void nhood_check_lines(NHOOD_GRAPH&) {}

void line_vote_neighbours(const NHOOD_GRAPH&, CLUMP&, ParseView*) {}
void line_greenbelt_check(const NHOOD_GRAPH&, CLUMP&, ParseView*) {}

}  // namespace zenk
