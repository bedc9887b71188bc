// Text regions from the cell map, cut where columns meet.
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Makes a child region with its clumps for every connected area of text, and marks it in the map. A region that is text
// itself only marks its area.
void Decolumn_text_regions(StageContext& stage);

// Replaces the list's regions by one for each connected area of CELL_MAYBE and CELL_SPREAD without CELL_SEPARATOR, in
// the order of their outlines; vertical text is flagged. `with_holes`: the holes of an area are its children.
void regions_from_map(const CellMap& map, bool with_holes, POLY_LIST& regions);

}  // namespace zenk
