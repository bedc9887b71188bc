// In which colour each object of a selector was printed, and which objects belong to the paper.
//
// The colour comes from the middle of the strokes: their edges are mixed with the paper. Thin strokes, which are all
// edge, have that of their strongest pixels.
#pragma once

#include <span>

#include "Orvel/mrc/object_tree.h"

namespace zenk {

// Drops frames around others, shades and frayed spots, and gives all a colour. `distance` is that of the selector,
// which is as large as the page. Costs O(steps of the outlines): of what is all outline, such as the rules of a form,
// some rows stand for all.
void mrc_drop_tree(std::span<MRC_OBJECT> objects, const CImage& distance, const CImage& page);

}  // namespace zenk
