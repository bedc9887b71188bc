// Which lines of the two sides belong together, and which of their letters.
//
// A true line has links to the lines of the page that may be it. Resolving measures them letter by letter and trims
// them to the words that both have. When the pairs are chosen, their ranges are fitted so that no letter of a line is
// left between them.
#pragma once

#include "Engine/truth/texts/diff_items.h"

namespace zenk {

struct DIFF_PAGE;

// The two pages and the lines and words of one pass. `dense`: too many lines look alike.
struct PAIRING_PASS {
  DIFF_PAGE& gt_page;
  DIFF_PAGE& engine_page;
  DIFF_ITEMS gt_lines, engine_lines, gt_words, engine_words;
};

void resolve_lines_sparse(PAIRING_PASS& pass, bool dense);
void resolve_lines_dense(PAIRING_PASS& pass);

// The links are those of all pairs; they come back in the order of their side.
void fit_engine_line_ranges(const DIFF_PAGE& page, const DIFF_ITEMS& lines, std::vector<DIFF_LINK>& pairs);
void fit_gt_line_ranges(const DIFF_PAGE& page, const DIFF_ITEMS& lines, std::vector<DIFF_LINK>& pairs);

}  // namespace zenk
