/*
 * Does nothing: the region and the page stay as given.
 */
#include "Engine/pparse/line_part_clumps.h"

namespace zenk {

void mark_line_part_clumps(POLY_REGN&, const CPage*) {}

}  // namespace zenk
