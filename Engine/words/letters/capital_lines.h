// Greek and Cyrillic lines of capitals, or of small letters without a tall one: blocking knows no letters of these
// scripts, and takes the ones for the others.
#pragma once

namespace zenk {

struct POLY_REGN;

// Gives such lines of the region their levels, and has their letters read again.
void settle_lines_of_one_case(POLY_REGN& region);

}  // namespace zenk
