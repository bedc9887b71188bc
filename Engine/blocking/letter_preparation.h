// What blocking does once a page is to be read: letters that touch are cut apart.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

// Cuts clumps of all lines where it is sure that two letters touch. Where others may be cut is found when somebody
// asks. The lines hold their letters meanwhile (lines_take_clumps). Reports 10 to 50 percent.
void vectchop_regions(std::span<POLY_REGN* const> text_blocks);

}  // namespace zenk
