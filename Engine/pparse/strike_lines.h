// Words that a line runs through: underlined ones stay whole, struck ones can be freed of it.
#pragma once

#include "Core/ocrclass/chain_outline.h"
#include "host/image.h"

namespace zenk {

// Both set POLY_UNDERLINED when they answer true.
bool outline_underline_test(POLY_STEP& outline);
bool outline_strike_line_test(POLY_STEP& outline, i32 x_res);

// Erases the line from a copy of the word. The pieces are clumps with the word's parent, to take its place; none when
// too little of the line went.
POLY_LIST split_at_strike_line(const POLY_STEP& outline, const PIXELS& image);

}  // namespace zenk
