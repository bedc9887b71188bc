// Joins the texts of a table's columns whose lines go on from one to the next.
#pragma once

#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/blocking/tidy/regions/boxup.h"
#include "Engine/blocking/tidy/regions/region_split.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

// `table_columns` are those of make_column_regions. Neighbours among them make a group; its texts become one when no
// line ends within it and nothing else reaches in.
void merge_in_column(const DLIST<POLY_BASE>& tree, REGION_LIST& texts, const DLIST<POLY_BASE>& table_columns,
                     const SPLIT_PASS& pass, i32 dpi);

// Whether the regions stand one above the other, or the lines of the first one that lie beside the second mostly go on
// there.
bool lines_continue(const POLY_REGN& a, const POLY_REGN& b, f64 skew);

// Whether a framed region among the nodes or below them lies partly in the box.
bool subtree_cuts_box(const DLIST<POLY_BASE>& nodes, const I2BOX& box);
// The IGNORE_REGN of the tree that were made from zones.
void collect_flagged_ignore_regions(const DLIST<POLY_BASE>& nodes, std::vector<const POLY_REGN*>& found);

}  // namespace zenk
