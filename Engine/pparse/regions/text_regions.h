// Text regions from the cell map, cut where columns meet.
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Makes a child region with its clumps for every connected area of text, and marks it in the map. A region that is text
// itself only marks its area.
void Decolumn_text_regions(StageContext& stage);

}  // namespace zenk
