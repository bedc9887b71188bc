// How well a given text can be read through the letters over some clumps.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/word_reading.h"
#include "host/base/types.h"

namespace zenk {

inline constexpr int SPELL_IMPOSSIBLE = 9;

// The cost of reading the codes over the clumps from `start` up to `end`: 0 as they stand, 1 by one classifier alone, 2
// to 3 with look-alikes, 4 to 5 with proposed confusions, 6 to 8 with a letter skipped. Fills `reading`, when given,
// with the letters of the best way.
int spell_cost(std::span<const u16> codes, CLUMP& start, const CLUMP* end, WORD_CHOICE* reading = nullptr);

// The letters and candidates that say exactly these codes; empty when there is no such way. Rejects and positions
// without a reading may be skipped, twice at the most.
std::vector<WORD_ENTRY> spell_exact_path(std::span<const u16> codes, CLUMP& start, const CLUMP* end);
// The same as a reading, or null.
std::unique_ptr<WORD_CHOICE> spell_word_choice(std::span<const u16> codes, CLUMP& start, const CLUMP* end);

}  // namespace zenk
