// Tells the Cyrillic letters И, Н and П apart, which differ by one thin stroke, and from the Latin "u" and "n".
//
// A small network sees how much ink lies in each cell of a 9 x 9 grid. Its weights are built in: the trainer's step
// `zlv-cyrillic` writes them.
#pragma once

#include <array>

#include "Engine/classifiers/zlv/records/glyph_context.h"
#include "Engine/classifiers/zlv/records/zlv_state.h"

namespace zenk {

// Does nothing when something else is on top of the list.
void zlv_cyrillic_check(const ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph);

// What the network sees: 0 to 512 for each cell, the blackest one 512. Slanted letters are set upright first.
using CYRILLIC_CELLS = std::array<i16, 81>;
CYRILLIC_CELLS zlv_cyrillic_cells(ZLV_IMAGE image);

}  // namespace zenk
