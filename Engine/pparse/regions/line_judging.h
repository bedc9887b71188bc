// Rule lines against the text around them: one with text along it separates, one without belongs to a drawing.
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Set the kind of the region's lines and repaint them as separators or graphics. The second one is for textual PDF
// pages.
void judge_region_lines(StageContext& stage);
void judge_region_lines_pdf(StageContext& stage);
// Textual PDF pages, afterwards: tables and boxes with hardly any text become graphics.
void retype_pdf_tables(StageContext& stage);

// Marks short runs of empty cells between non-text cells with CELL_VTEXT, along the rows and then along the columns.
void bridge_nontext_gaps(CellMap& map, bool rows_only = false);

}  // namespace zenk
