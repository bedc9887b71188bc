// Dirt that was read as an apostrophe or a comma at the edge of a word.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

// The page's own apostrophes, those inside words, tell how large one is.
void drop_stray_edge_marks(std::span<POLY_REGN* const> regions);

}  // namespace zenk
