// Finds an index: columns of short entries, in the order of the alphabet down each column and on in the next.
//
// Its entries stand level, each with a number or two behind it, as the rows of a price list do. Only the alphabet tells
// that they are not read across.
#pragma once

#include <vector>

#include "Engine/blocking/records/blocking_job.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/blocking/tidy/regions/boxup.h"

namespace zenk {

// The texts of each such column; none without a reader of letters.
std::vector<REGION_LIST> find_index_columns(const REGION_LIST& texts, const LETTER_GLIMPSE& glimpse);

}  // namespace zenk
