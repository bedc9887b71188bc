// Finds addresses in rows and columns: on sheets of labels, in lists of members and branches.
//
// Their lines stand level, as the rows of a table do, but each address is read by itself. What tells them from a table
// is that some have a line less than their neighbours, or that at least three columns stand equally far apart.
#pragma once

#include <vector>

#include "Engine/blocking/tidy/regions/boxup.h"

namespace zenk {

// The texts of each address, from top to bottom: page parse may have left one in pieces.
std::vector<REGION_LIST> find_address_cards(const REGION_LIST& texts);

}  // namespace zenk
