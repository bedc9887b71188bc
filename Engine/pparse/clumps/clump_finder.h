// Decides which outlines are clumps, which only contain some, and which are neither.
//
// A letter is a clump together with the holes in it. A page, a frame, a table or a map contains clumps: it is searched
// inside, where the holes in its ink may themselves be clumps, letters of light on dark. What is neither, a rule line
// or an endless thread of dirt, is left alone with all that lies below it.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "host/image/image.h"

namespace zenk {

// Sets POLY_CLUMP on the outlines of a tree that are clumps. Underlined words get POLY_UNDERLINED, words that are
// struck through are replaced by their letters, and regions that frame a single clump dissolve. Heights
// (set_outline_heights) and line graphics (mark_line_graphics) must be known. `flags` are DECOMP_FLAGs. Returns early
// when the job is cancelled.
void find_clumps_in_outline_tree(POLY_LIST& tree, const PIXELS& image, u32 flags);

// True when nothing in the lists carries POLY_PART_OF_LINE, at any depth.
bool subtree_free_of_line_parts(const DLIST<POLY_BASE>& nodes);

}  // namespace zenk
