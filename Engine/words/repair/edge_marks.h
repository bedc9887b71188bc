// Dirt that was read as an apostrophe, a comma or a full stop at the edge of a word or inside it; and marks that were
// read as letters.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

// The page's own apostrophes, those inside words, and its full stops tell how large one is. No mark is much smaller
// than a full stop.
void drop_stray_edge_marks(std::span<POLY_REGN* const> regions);

}  // namespace zenk
