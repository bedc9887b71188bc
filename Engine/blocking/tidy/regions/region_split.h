// Cuts a text region in two between its lines: where their distance jumps, where the size of the letters changes, at a
// rule line, and where there are more lines than the caller allows.
//
// The upper lines go to a new region, which stands right before the old one, in the tree and in the list of texts. Both
// need their sublines anew.
#pragma once

#include "Engine/blocking/records/region_blocking.h"
#include "Engine/blocking/tidy/regions/boxup.h"
#include "host/base/types.h"

namespace zenk {

// The places at which the baselines of two lines are compared: the middle of what they share, or their near ends.
struct BASELINE_PAIR {
  f64 upper = 0, lower = 0;  // y of the baselines; the upper one follows the skew to the place of the lower one
  f64 distance() const { return lower - upper; }
};
BASELINE_PAIR compare_heights(const BK_LINE& upper, const BK_LINE& lower, f64 skew);

// By the typical height of their letters, which is known when the sizes of a worn line are measured wrongly.
bool have_letters_of_one_height(const BK_LINE& a, const BK_LINE& b);

// Between `from` and `to` (null: the last line), where there is most room between descenders and capitals. The new
// region, or null when there is nothing to cut.
POLY_REGN* split_region_at_widest_gap(POLY_REGN& region, LINE_REC& from, f64 skew, const LINE_REC* to);

// The next line of the region below one of its lines, and how far their baselines are apart; null when there is none,
// or when a larger line stands there.
struct LINE_BELOW {
  LINE_REC* line = nullptr;
  f64 distance = 0;
};
LINE_BELOW next_line_below(const POLY_REGN& region, const LINE_REC& line, f64 skew);

// How a pass over the texts of a page goes. `flags` are those of the blocking job.
struct SPLIT_PASS {
  f64 skew = 0;
  bool one_line_regions = false;
  u32 flags = 0;
};
enum class SPLIT_WHAT { ALL, LABEL_COLUMNS };  // the regions that the joins of margin columns have marked
void split_by_spacing(REGION_LIST& texts, const SPLIT_PASS& pass, SPLIT_WHAT what = SPLIT_WHAT::ALL);
void split_by_rule_lines(REGION_LIST& texts, const SPLIT_PASS& pass, i32 dpi);
void split_by_xheight(REGION_LIST& texts, const SPLIT_PASS& pass);
void split_by_max_lines(REGION_LIST& texts, i32 most_lines, f64 skew);  // 0 or less: no limit

// The flag of a narrow region of marks or numbers beside a text, while such are joined.
inline constexpr u32 LABEL_COLUMN = 0x1000;  // POLY_REGN::FLAG

}  // namespace zenk
