// Cuts a clump that reads badly as one letter into the letters that read best.
//
// Pieces are cut off its right end, one after the other, along the chains of chop points on its outlines or between
// outlines that stand apart. Each piece is read; what reads badly costs. Paths are followed in the order of their cost,
// a small number, so that the first whole one is the cheapest. At most 500 of them are made.
#pragma once

#include "host/base/types.h"

namespace zenk {

struct CLUMP;
struct POLY_REGN;

// Replaces the clump in the region by its pieces. The first of them; null when it stays as it is.
CLUMP* try_chop(CLUMP& clump, POLY_REGN& region);

// What a piece with this sum of its own and its next segmentation score costs.
i32 chop_cost_of_score(i32 score);

}  // namespace zenk
