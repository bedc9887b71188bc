// Parts regions where the height of their lines jumps: a heading above its text, a text above its footnotes.
#pragma once

#include "Engine/blocking/records/region_blocking.h"
#include "Engine/blocking/tidy/regions/boxup.h"
#include "host/base/types.h"

namespace zenk {

// The lower part becomes a new region behind the upper one, in the tree and in the list; both get their lines anew.
// Clumps that no line took go to lines that they stand in. The new regions.
REGION_LIST size_split_stage(REGION_LIST& texts, i32 x_resolution, bool textual_pdf);

// Cuts one region; null when it stays whole.
POLY_REGN* size_split_region(POLY_REGN& region, i32 x_resolution, bool textual_pdf);

bool line_stands_alone(const BK_LINE& line, const DLIST<LINE_REC>& lines);  // no other line stands beside it

}  // namespace zenk
