// Colour regions: what the colour parse found, brought into the page's own tree of regions.
#pragma once

#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "host/page/page.h"

namespace zenk {

struct POLY_REGN;

// Before page parse: rectangles of one colour become regions of the page, so that the text on a box is parsed by
// itself. `palette`: 256 x (R, G, B), or null. The colour tree stays; areas that are regions now have POLY_PPARSED.
void add_color_regions(CPage& page, POLY_LIST& outline_tree, POLY_LIST& colour_tree, const u8* palette);
// After it: the regions get their colours, and coloured areas that hold several become a region around them. Empties
// the colour tree.
void combine_parser_outlines(POLY_LIST& outline_tree, std::vector<POLY_REGN*>& nontext_blocks, bool textual_pdf,
                             POLY_LIST& colour_tree);

}  // namespace zenk
