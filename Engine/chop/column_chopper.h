// vpchop: cuts a letter where the columns of its image hold little ink. Off unless its debug level is set.
#pragma once

#include <array>
#include <optional>

#include "Engine/chop/chopper_set.h"

namespace zenk {

// The shortest of the cuts that all ways to split the bitmap find, for the three most likely numbers of characters.
std::optional<CHOP_CUT> vpchop_find(LETTER_REC& letter, const PIXELS& bitmap, const DLIST<CLUMP>& clumps,
                                    const POLY_REGN& region);
// The same among the cuts that lie between two columns of the page.
std::optional<CHOP_CUT> vp_find_in_range(const LETTER_REC& letter, const PIXELS& bitmap, i32 from, i32 to);

// How many characters a letter of that width may hold, the most likely first.
std::array<i32, 3> vp_estimate_counts(const CLUMP& clump, i32 width);

}  // namespace zenk
