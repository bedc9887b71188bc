// The small raised figures behind words that lead to footnotes: "cost.6" reads as a question mark, "trade.3" as a
// quote. Books and articles with footnotes in clear print gain by it. Where a language ends short words in raised
// letters, as French does in "Anme", these are told from figures.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

void settle_note_marks(std::span<POLY_REGN* const> regions);

}  // namespace zenk
