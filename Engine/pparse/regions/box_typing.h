// What a framed box holds, and whether its text is light on dark.
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// The last step of a region's parse. `sub_regions`: how many regions its containers brought forth in this parse.
void type_boxes(ParseJob& job, POLY_REGN& region, i32 sub_regions);

// Above 0 when the ink of the region's texts is light.
i64 region_inverse_balance(const POLY_REGN& region);

}  // namespace zenk
