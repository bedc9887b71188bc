// How far tables reach: over the free room around their cells, where their frames are drawn.
#pragma once

#include "Engine/tagged/records/tag_records.h"

namespace zenk {

// Sets the boxes and shapes of the tables. One that is blocked on all sides keeps the box that it has.
void fit_tables(TaggedPdfParse& parse);

}  // namespace zenk
