// Reads and cuts letters by the reference boxes of a test, in place of a classifier and a chopper.
//
// What a page would read like if one of them never erred. Both are switched off unless a test asks for them.
#pragma once

#include <optional>

#include "Core/ocrclass/places/box_grid.h"
#include "Engine/chop/chopper_set.h"
#include "Engine/classifiers/slot/classifier_module.h"

namespace zenk {

enum class REFBOX_MATCH { NONE, INSIDE, EXACT };
// How a letter's box lies to the reference box, give or take 2 pixels; null, or a box without a code: NONE.
REFBOX_MATCH refbox_compare(const I2BOX& letter, const XY_BOX* reference);
// The same; an exact match marks the letter (LETTER_REC::MATCHED).
REFBOX_MATCH refbox_match(LETTER_REC& letter, const XY_BOX* reference);
// Adds what follows from the match: the box's code, a wish to cut, or a reject.
void refbox_mark_match(LETTER_REC& letter, const XY_BOX* reference, CHOICE_LIST& candidates);

CLASSIFIER_ENTRIES pclass_module();

// Where the letter must be cut to fit the one or two reference boxes that it covers; `right` may be null. `bitmap` is
// the letter with a pixel of paper around it. Nothing when it fits.
std::optional<CHOP_CUT> pchop_cut_position(const XY_BOX& left, const XY_BOX* right, const LETTER_REC& letter,
                                           const PIXELS& bitmap);
// The same for the reference boxes of the page.
std::optional<CHOP_CUT> pchop_chop(LETTER_REC& letter, const PIXELS& bitmap, const DLIST<CLUMP>& clumps,
                                   const POLY_REGN& region);

}  // namespace zenk
