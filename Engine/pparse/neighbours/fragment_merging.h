// Joins the pieces of broken letters before lines are sought.
//
// Worn print, thin strokes and letters made of separate parts leave several clumps where a reader sees one character.
// Such pieces lie inside each other's boxes, or make a shape together that is squarer than they are alone and as high
// as what stands beside them.
//
// So do two letters of an alphabet, which stay apart: they are known by their height, and East Asian characters by
// their many strokes.
#pragma once

#include "Core/ocrclass/records/clump.h"

namespace zenk {

// `box` is the region's; `flags` are DECOMP_FLAGs. The clumps come back in bucket order. O(clumps) on pages of text.
void merge_fragments(const I2BOX& box, DLIST<CLUMP>& clumps, i32 dpi, u32 flags);

}  // namespace zenk
