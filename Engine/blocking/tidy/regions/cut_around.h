// Cuts a text region along the sides of an area: what stands in it, and what stands above, below and beside it.
#pragma once

#include <functional>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/blocking/tidy/regions/boxup.h"
#include "host/base/geometry.h"

namespace zenk {

// Gives the clumps of the lines back to the region, whose lines end.
void take_lines_apart(POLY_REGN& region);

// To be called with its lines taken apart. Leaves to the region what lies in the area, and gives the rest to new ones
// around it. `place_of` tells where a clump lies: no word is cut when all of its letters lie in one place. Returns
// those with letters. A region that has none left leaves the tree, and is `emptied`.
REGION_LIST cut_around(POLY_REGN& region, const I2BOX& area, const std::function<I2COORD(const CLUMP&)>& place_of,
                       DISSOLVED& emptied);

}  // namespace zenk
