// Words that a line runs through: underlined ones stay whole, struck ones can be freed of it.
#pragma once

#include "Core/ocrclass/records/chain_outline.h"
#include "host/image/image.h"

namespace zenk {

// An underlined word: a straight lower edge from end to end, and letters above it. Sets POLY_UNDERLINED when true.
bool outline_underline_test(POLY_STEP& outline);
// A straight thin line through the middle of a word, in all of its length, with letters that cross it. Sets
// POLY_UNDERLINED when true.
bool outline_strike_line_test(POLY_STEP& outline, i32 x_res);

// Erases the line from a copy of the word. The pieces are clumps with the word's parent, to take its place; none when
// too little of the line went. The page's rule lines tell where the line runs; without one it is the word's middle.
POLY_LIST split_at_strike_line(const POLY_STEP& outline, const PIXELS& image);

}  // namespace zenk
