// Brings the lines of a region into order, and folds pieces of one line together.
#pragma once

#include <functional>
#include <memory>

#include "Core/ocrclass/records/region.h"
#include "Engine/blocking/records/line_blocking.h"
#include "host/base/types.h"

namespace zenk {

// Rows from top to bottom, and in a row lines from left to right.
void order_lines_by_row(DLIST<LINE_REC>& lines);
// The same after one line of an ordered list has changed: only those that it may stand near are looked at.
void order_lines_around(DLIST<LINE_REC>& lines, LINE_REC& changed);
// For sorting lines: side by side ones by their left ends, others from top to bottom. No strict order.
i32 line_order(const LINE_REC& a, const LINE_REC& b);

// Lines stand in their list near those that they stand beside on the page. Who looks for neighbours need not look
// farther than this, so that a region of dirt costs no more than the text of a page.
inline constexpr int FARTHEST_NEIGHBOUR = 200;

// Fits the baseline of a line with base boxes, in its place of the region's list. Returns a piece that it cut off and
// put behind the line, to be fitted in its turn, or null.
using BASELINE_FITTER = std::function<LINE_REC*(LINE_REC& line)>;

// Folds lines that lie on each other together, and widens low ones into the free room around them, up to `tolerance`
// pixels. `gap` is the widest one inside a line. Without base boxes there is nothing to fit.
void merge_lines_in_region(POLY_REGN& region, i32 gap, f64 tolerance, const BASELINE_FITTER& fit_baseline = {});

// Whether two lines are one, for those who look at a clump from x1 to x2.
bool lines_may_merge(const BK_LINE& a, const BK_LINE& b, i32 x1, i32 x2, i32 gap, f64 tolerance);

}  // namespace zenk
