// sepchop: parts a letter whose outlines fall into two groups side by side. No outline is cut.
//
// The groups may overlap a little, and may lean: places are taken along a slope, as s * x + y, or as plain x for s = 1.
#pragma once

#include <optional>

#include "Core/ocrclass/letters/clump_cutting.h"
#include "Engine/chop/chopper_set.h"

namespace zenk {

// The division of the letter's outlines, if there is one; LETTER_REC::SEPARATED remembers the answer.
std::optional<CHOP_CUT> sepchop_find(LETTER_REC& letter, const DLIST<CLUMP>& clumps);
// Whether there is one; for a letter that was cut before, as it was found then.
bool try_sepchop(LETTER_REC& letter, const DLIST<CLUMP>& clumps);
// Moves the outlines beyond the division into a new clump behind the old one. Null when one side would be empty.
CLUMP* sepchop_apply(CLUMP& clump, CHOP_CUT cut, DLIST<CLUMP>& clumps);
// The same on copies, as clump_cut_at_chops. The clump, which must have a follower in `clumps`, stays as it is.
std::optional<PIECE_PAIR> sepchop_split_copy(const CLUMP& clump, const CHOP_CUT& cut, const DLIST<CLUMP>& clumps,
                                             TRIAL_PIECES& pieces);

}  // namespace zenk
