// Whether a clump may be a word whose letters all touch, as bold ones of a heading do.
#pragma once

#include "Core/ocrclass/records/clump.h"

namespace zenk {

// Wherever a line is drawn through such a word it crosses strokes, at least one for each letter: more than the stroke
// of a pen or a drawing has in so little room. Says nothing about the size.
bool may_be_joined_letters(const CLUMP& clump);

}  // namespace zenk
