// Page parse of pages that a PDF file drew: their zones, letters and lines are known, and the outlines of the drawing
// tell the rest. `ParseJob::image` is the page without its text, image 3 the text alone.
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Turns the outlines of the tree into regions of text, tables, boxes and drawings. `background`: page_background_index.
void pdf_parse(ParseJob& job, i32 background);

}  // namespace zenk
