/*
 * All three functions have empty bodies, so calling them changes nothing.
 */
#include "Engine/pparse/line_bodies.h"

namespace zenk {

void nhood_strip_profile(NHOOD_GRAPH&) {}
void nhood_make_lines(NHOOD_GRAPH&) {}
void makeline(NHOOD_GRAPH&, CLUMP&) {}

}  // namespace zenk
