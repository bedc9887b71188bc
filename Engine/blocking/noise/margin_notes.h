// Notes that a pen has put beside a text.
#pragma once

#include <span>

#include "Core/ocrclass/records/region.h"

namespace zenk {

// Takes them off the lines that they stand before. Lines hold their clumps.
void remove_margin_notes(std::span<POLY_REGN* const> texts);

}  // namespace zenk
