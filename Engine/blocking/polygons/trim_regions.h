// Letters that lie in a picture leave the text that runs into it. Only on pages whose text may run downwards.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/blocking/polygons/polygon_job.h"

namespace zenk {

// The number of texts that have lost letters. `columns` are regions of the page's columns.
i32 trim_regions(POLYGON_JOB& job, const DLIST<POLY_BASE>& columns);

// The first column that holds the region, give or take a little; null when none does.
const POLY_BASE* find_enclosing_column(const POLY_REGN& region, const DLIST<POLY_BASE>& columns, i32 dpi);
// Whether a text leads around the picture at its right edge.
bool inset_graphic_in_text(const POLY_REGN& text, const POLY_REGN& graphic, const POLY_BASE* column, i32 dpi);
// Whether the text has lost anything. One without letters becomes noise.
bool trim_text_by_graphic(POLYGON_JOB& job, POLY_REGN& text, POLY_REGN& graphic);

}  // namespace zenk
