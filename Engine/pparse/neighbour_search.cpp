/*
 * Both functions leave the region untouched; the search always reports false.
 */
#include "Engine/pparse/neighbour_search.h"

namespace zenk {

bool search_neighbourhood(POLY_REGN&, i32, const NHOOD_OPTIONS&) { return false; }

void cells_left_out_direction(POLY_REGN&) {}

}  // namespace zenk
