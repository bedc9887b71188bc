// The vectoriser: finds the places where a clump's outlines may be cut between two letters.
//
// Where strokes meet, the outline turns inwards on both sides of the ink. Such corners become chop points, each is
// paired with one across the stroke, and cuts that must cross a hole are linked to chains. What survives the checks
// stays on the outlines, best cuts marked; the choppers and the search start from there.
#pragma once

#include "Core/ocrclass/records/clump.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_STEP;

// Finds the chop points of all outlines of the clump, and counts them for its first letter. Costs little more than the
// length of the outlines. Clumps of a row of equal shapes, CLUMP::ROW_RUN, get none; outlines that have some keep
// theirs.
void vectchop_blob(CLUMP& clump);
// Few letters are ever cut, so the points of a clump may wait until somebody asks for them. Whoever reads the chops of
// outlines asks first; copies and pieces of outlines that wait do so, too.
void postpone_cuts(const CLUMP& clump);
void find_postponed_cuts(CLUMP& clump);
// Whether the network is sure that letters meet somewhere in the clump. Otherwise none of its cuts is CHOP_PT::SURE.
// Costs much less than finding them.
bool letters_surely_meet(CLUMP& clump);
// One outline of the clump, with its holes. `slant` is the way cuts should run: clump_slant.
void vectchop_outline(POLY_STEP& outline, I2COORD slant, const CLUMP& clump);

}  // namespace zenk
