// Settles the rule lines that the host found against those of the engine's own analysis.
#pragma once

#include <span>

#include "host/base/lists.h"
#include "host/page/page.h"

namespace zenk {

struct POLY_REGN;

// The result stays in the page's lines. `palette`: 256 colours of three bytes, or null.
RECERR vote_lines(CPage& page, DLIST<POLY_BASE>& outline_tree, std::span<POLY_REGN* const> nontext_blocks,
                  const u8* palette);

// Keeps the lines of a parsed page's image for the vote that follows.
void save_image_lines(const PIXELS& image);

}  // namespace zenk
