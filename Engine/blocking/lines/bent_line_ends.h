// Ends of lines that bend by as much as the lines are apart, as in the fold of a thick book.
#pragma once

#include <span>

#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

// A line is a straight band while its letters are gathered, so that the letters at the ends of one that bends fall into
// the next. Gives them back to the line whose end they go on from. Lines that changed are fitted anew.
void return_bent_line_ends(std::span<POLY_REGN* const> regions);

}  // namespace zenk
