// The number of a typed page, "- 2 -", whose dashes became texts of their own: far from all other text, page parse sees
// no line in three small marks.
#pragma once

#include "Engine/blocking/tidy/regions/boxup.h"
#include "host/base/types.h"

namespace zenk {

// Makes one text of it. To be called before marks that stand alone are taken for dirt.
void join_dashed_number(REGION_LIST& texts, i32 dpi, bool one_line_regions);

}  // namespace zenk
