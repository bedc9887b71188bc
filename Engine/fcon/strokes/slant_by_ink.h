// Slant and serifs of a single letter, by its picture.
#pragma once

#include "Engine/fcon/records/galley.h"

namespace zenk {

// Sets the letter's slant and style; 0 where its character or picture does not tell.
void judge_strokes(GALLEY_LETTER& letter, const PIXELS& image);

}  // namespace zenk
