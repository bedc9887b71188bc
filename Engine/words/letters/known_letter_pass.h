// Brings a region's clumps into line with the letters that the caller has known in advance: parts of one known letter
// are joined, a clump over two of them is cut between them, and each letter gets the code that it is known by.
#pragma once

#include <vector>

#include "Core/ocrclass/places/box_grid.h"
#include "Core/ocrclass/records/clump.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_REGN;
struct PRECHOP_COUNTS;

enum class KNOWN_LETTER_MODE {
  CUT,    // before anything else is cut or joined; what no known letter covers stays for the usual decisions
  MATCH,  // after them: letters find theirs again
};
void known_letter_pass(POLY_REGN& region, const BOX_GRID<const KNOWN_LETTER_BOX>& store, KNOWN_LETTER_MODE mode,
                       PRECHOP_COUNTS& counts);
// The codes of known letters that share the first one's place, as the two of a ligature: six at the most.
std::vector<u16> known_box_codes(const GRID_MATCH<const KNOWN_LETTER_BOX>& match);
inline bool is_letter(const CLUMP* clump) { return clump && !clump_space_kind(*clump) && clump->letters.front(); }

}  // namespace zenk
