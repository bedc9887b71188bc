// Regions of the page's own zones, and where they belong in the tree of a drawn page.
#pragma once

#include "Engine/pparse/pdf/region_moves.h"

namespace zenk {

// Puts a region below the innermost one that holds it, with those inside that it covers itself. `fixed`: text neither
// takes it nor goes into it. Null when it was taken, else the region itself.
std::unique_ptr<POLY_REGN> insert_region(std::unique_ptr<POLY_REGN> region, POLY_LIST& tree, bool fixed);

// The region of a table's zone: the one that was found in its place, or a new one. Null when none takes it.
POLY_REGN* table_region(const CZone& zone, POLY_LIST& tree);

// Makes a region for each zone of the page, with the letters inside, which stand in `letters` and leave it.
void make_zone_regions(CPage& page, POLY_LIST& tree, POLY_LIST& letters, bool is_one_bit);

// Regions for the user's zones that hold no text to be found.
void make_user_zone_regions(const CPage& page, POLY_LIST& tree);

}  // namespace zenk
