// Joins the cells of a text: each clump claims the cells around it, along its line and a little across.
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Marks them with CELL_SPREAD and the clump's direction, up to separators, graphics and text of the other direction.
// With a map of blocks only inside them.
void spread_text(StageContext& stage);
// Textual PDF pages: what is no text yet becomes text where text has spread all over it, and graphic elsewhere.
void pdf_settle_clumps(StageContext& stage);

}  // namespace zenk
