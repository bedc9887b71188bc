// Cuts text regions that reach over several columns of the page, and those whose lines go on in another column or stick
// out of the block that they stand in.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/blocking/tidy/regions/boxup.h"
#include "Engine/blocking/tidy/regions/region_split.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

// By the columns that make_column_regions has found. Each word goes where its middle lies; the parts get new lines,
// and need their sublines anew. Whether there are any.
bool split_by_column(REGION_LIST& texts, POLY_LIST& columns, const SPLIT_PASS& pass, i32 dpi);

// Whether two texts stand side by side in two of the columns.
bool stand_in_two_columns(const POLY_REGN& a, const POLY_REGN& b, const DLIST<POLY_BASE>& columns);

// Both cut between two lines: the first where the text goes on beside what it has filled so far, the second where a
// line is much wider than the block above or below it.
void split_at_column_jump(REGION_LIST& texts, const SPLIT_PASS& pass, i32 dpi);
void split_at_wide_line(REGION_LIST& texts, const SPLIT_PASS& pass, i32 dpi);
// Below the lines that run over the whole width of a table or list, when page parse has found them as one text with
// some of its columns.
void split_above_rows(REGION_LIST& texts, const SPLIT_PASS& pass);

// How far two columns may be widened towards each other: over the gap between them, unless numbers stand there.
i32 gap_to_numeric_column(const I2BOX& left, i32 right_x0, const REGION_LIST& texts, i32 gap, i32 dpi);
// What the texts of two columns leave free between them, beside `area`.
I2BOX column_gutter_box(const REGION_LIST& texts, const I2BOX& left, const I2BOX& right, const I2BOX& area);
// Whether the lines in the column are of the size of those beside them.
bool same_text_size_beside(const REGION_LIST& texts, const POLY_REGN& region, const I2BOX& column);
inline i32 compare_region_height(const POLY_REGN& a, const POLY_REGN& b) { return b.box.height() - a.box.height(); }

}  // namespace zenk
