// Joins what stands in the margin of a text, one mark or number for each of its lines, to that text: the bullets and
// the numbers of a list.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/blocking/tidy/regions/region_merge.h"
#include "Engine/blocking/tidy/regions/region_split.h"
#include "host/base/types.h"

namespace zenk {

// What the joins of texts side by side look at.
struct JOIN_JOB {
  REGION_LIST& texts;  // sorted by what they do
  const REGION_LIST& others;
  const DLIST<POLY_BASE>& columns;
  i32 dpi = 0;
  SPLIT_PASS pass;
  bool splits_first = false;  // cuts the marked regions by their line distance
};

// Both return the number of joins.
i32 join_label_column(const JOIN_JOB& job);
i32 join_number_column(const JOIN_JOB& job);

}  // namespace zenk
