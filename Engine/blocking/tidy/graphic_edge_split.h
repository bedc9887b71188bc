// Texts against what is around them: those that are stacked in a small box become one, and lines that lie in a large
// picture leave the text that runs into it.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/blocking/tidy/regions/boxup.h"
#include "Engine/blocking/tidy/regions/region_split.h"
#include "host/base/types.h"

namespace zenk {

struct BK_LINE;

void join_stacked_box_texts(REGION_LIST& texts, const REGION_LIST& others, bool one_line_regions, i32 dpi);

// Up to two lines at the top or the bottom of a text. A text that stands in a column keeps them.
void split_at_graphic_edges(REGION_LIST& texts, const REGION_LIST& others, const DLIST<POLY_BASE>& columns,
                            const SPLIT_PASS& pass, i32 dpi);

// Mostly strokes, as a piece of a drawing has them.
bool line_of_elongated_clumps(const BK_LINE& line);

inline i32 compare_region_top(const POLY_REGN& a, const POLY_REGN& b) { return a.box.y0 - b.box.y0; }
inline i32 compare_region_left(const POLY_REGN& a, const POLY_REGN& b) { return a.box.x0 - b.box.x0; }
bool compare_line_position(const LINE_REC& a, const LINE_REC& b);  // from top to bottom, then from left to right

}  // namespace zenk
