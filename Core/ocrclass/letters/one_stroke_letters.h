// Letters of a single stroke: slash or one, and what the top of the stroke does.
#pragma once

#include "Core/ocrclass/records/candidate.h"
#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;

// What the font statistics know of a font's lean.
struct FONT_LEAN {
  i32 italic_vote = 0;  // above 0 italic, below 0 upright, 0 undecided: nothing is changed
  f32 steepness = 0;    // mean steepness of its strokes
};
// Settles for each source whether a slanted stroke is '/' or one of '1', 'I', 'l'. Changes, adds and removes candidates
// of the list: the letter's own, or the one that a classifier is filling for it. The letter's chosen candidate may lie
// there afterwards.
void letter_slash_or_one(const FONT_LEAN& font, CLUMP& clump, LETTER_REC& letter, CHOICE_LIST& list);

// Readings that the top of the stroke leaves open, as a mask: 7 no decision, 5 a flag to the left, 2 serifs on both
// sides, 0 nothing measured. With the diagonal test also 0 or 8. `slant` is the font's.
u32 letter_stroke_top_class(const LETTER_REC& letter, I2COORD slant, bool diagonal_test, const DLIST<CLUMP>& clumps);

}  // namespace zenk
