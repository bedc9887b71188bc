// Decides what becomes of the pieces that waited beside a line while its baseline was fitted.
#pragma once

#include <span>

#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

// Letters and marks return to their line, flat pieces below it stay with its underlines, and what has no place in it
// goes to the region's reference_clumps. The lines have baselines and base boxes.
void restore_underlines(std::span<POLY_REGN* const> regions);

}  // namespace zenk
