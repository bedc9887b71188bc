// The last steps over the text: what only the rest of the page can tell.
//
// Every word is read then, and its font is known. Commas are settled by the page's full stops, decimals by its other
// figures, list numbers by their order, worn letters by the words that they must make. The table in the source names
// the steps in their order; each letter that one of them reads otherwise says so (CHOICE::repair).
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

void repair_text(std::span<POLY_REGN* const> text_blocks);

}  // namespace zenk
