// What blocking does once a page is to be read: letters that touch are cut apart.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

// Finds the places where the letters of all lines may be cut, and cuts there at once where it is sure that two letters
// touch. The lines hold their letters meanwhile (lines_take_clumps). Reports 10 to 50 percent.
void vectchop_regions(std::span<POLY_REGN* const> text_blocks);

}  // namespace zenk
