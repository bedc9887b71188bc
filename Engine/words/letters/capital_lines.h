// Greek and Cyrillic lines of capitals: blocking knows no letters of these scripts, and takes such a line for small
// ones.
#pragma once

namespace zenk {

struct POLY_REGN;

// Gives such lines of the region the levels of capitals, and has their letters read again.
void settle_lines_of_capitals(POLY_REGN& region);

}  // namespace zenk
