// Draws the outline of a region in to what lies in it.
#pragma once

namespace zenk {

struct POLY_REGN;

// Moves every horizontal side inwards to the next content, or next to the side that faces it. An outline that is wound
// around something stays as it is.
void shrink_outline_to_content(POLY_REGN& region);

}  // namespace zenk
