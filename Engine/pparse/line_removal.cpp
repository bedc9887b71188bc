/*
 * Leaves the outlines and the lists it is given untouched.
 */
#include "Engine/pparse/line_removal.h"

namespace zenk {

void analyse_lines(const PIXELS&, POLY_LIST&, u32, LINE_LISTS*, const DLIST<ZONE_PART>*, const SEGMENT_PARAMS*) {}

}  // namespace zenk
