// Joins texts that stand side by side and are read across: lines that were cut at a wide space, and the rows of lists,
// receipts and price lists, where each thing has its price beside it.
//
// Columns of prose stand side by side as well, often level. What tells a list is that the entries on one side are short
// and each has its line on the other side.
#pragma once

#include "Engine/blocking/tidy/margin_column_join.h"
#include "host/base/types.h"

namespace zenk {

// The number of joins, those of bullets, rings and numbers included.
i32 hjoin_regions(const JOIN_JOB& job);

}  // namespace zenk
