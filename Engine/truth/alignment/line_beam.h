// The chain of line pairs that holds together best.
#pragma once

#include "Engine/truth/alignment/line_pairs.h"

namespace zenk {

// Chooses among the links of the pass's true lines; appends what it takes to `accepted`, in the order of the truth, and
// marks the letters of both sides as aligned. The chain's score, 0 when there is none.
i32 align_beam_search(PAIRING_PASS& pass, std::vector<DIFF_LINK>& accepted);

}  // namespace zenk
