// The page's letters, one by one: touching ones cut apart, fixed pitch found, dots of matrix printers put together.
//
// Before reading as a rule, so that the threshold `blocking_run_vectchop_in_orvelcore` may have it done while zones are
// located, for hosts that look at the blocks in between.
#pragma once

#include <span>

#include "host/base/geometry.h"

namespace zenk {

class CPage;
struct POLY_REGN;

enum LETTER_CUTS : int { IN_BLOCKING = 0, BEFORE_READING = 1 };  // values of the threshold

// The size that text on its side is turned in; 0, 0 without an image.
I2COORD size_of_page(const CPage& page);
// Text on its side must be upright meanwhile. Without the page's image 3 nothing is cut.
void prepare_letters(std::span<POLY_REGN* const> text_blocks, const CPage& page);

}  // namespace zenk
